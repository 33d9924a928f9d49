#include "sql/datetime/fields.h"

#include "base/ascii.h"
#include "sql/datetime/arithmetic.h"
#include "sql/datetime/calendar.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// In the order of TimeField.
constexpr std::string_view kFieldNames[] = {"microseconds", "milliseconds", "second",     "minute",  "hour",
                                            "day",          "week",         "month",      "quarter", "year",
                                            "decade",       "century",      "millennium", "dow",     "doy",
                                            "epoch",        "isodow",       "isoyear",    "julian"};

constexpr int64_t kJulianDayOf1970 = 2'440'588;

// 1 BC is the year before 1 AD.
int64_t without_year_zero(int64_t year) { return year > 0 ? year : year - 1; }

// The first year of the century or millennium that holds a year; the first of them begins with the year 1.
int64_t first_year_of_span(int64_t year, int64_t span) { return floor_divide(year - 1, span) * span + 1; }

int64_t number_of_span(int64_t year, int64_t span) {
  const int64_t completed = floor_divide(year - 1, span);
  return completed >= 0 ? completed + 1 : completed;
}

int64_t day_of_year(int64_t days) { return days - days_from_civil({civil_from_days(days).year, 1, 1}); }

// A week belongs to the year of its Thursday.
int64_t thursday_of_week(int64_t days) { return days - weekday_of(days) + 3; }

Value seconds_value(int64_t micros) {
  if (micros % kMicrosPerSecond == 0) return Value::integer(micros / kMicrosPerSecond);
  return Value::real(static_cast<double>(micros) / 1e6);
}

int32_t first_day(int64_t year, int month, const char* failure) {
  const auto days = civil_to_days(year, month, 1);
  if (!days) throw invalid_value(failure);
  return *days;
}

}  // namespace

std::optional<TimeField> find_time_field(std::string_view name) noexcept {
  for (size_t i = 0; i < std::size(kFieldNames); ++i)
    if (equals_ignore_case(kFieldNames[i], name)) return static_cast<TimeField>(i);
  return std::nullopt;
}

std::optional<TimeField> find_truncation_unit(std::string_view name) noexcept {
  const auto field = find_time_field(name);
  return field && *field <= TimeField::Millennium ? field : std::nullopt;
}

std::optional<Value> extract_time_field(TimeField field, int64_t micros) noexcept {
  constexpr int64_t kMicrosPerMinute = 60 * kMicrosPerSecond;
  const int64_t in_minute = micros % kMicrosPerMinute;
  switch (field) {
    case TimeField::Hour:
      return Value::integer(micros / (60 * kMicrosPerMinute));
    case TimeField::Minute:
      return Value::integer(micros / kMicrosPerMinute % 60);
    case TimeField::Second:
      return seconds_value(in_minute);
    case TimeField::Milliseconds:
      return Value::real(static_cast<double>(in_minute) / 1e3);
    case TimeField::Microseconds:
      return Value::integer(in_minute);
    case TimeField::Epoch:
      return seconds_value(micros);
    default:
      return std::nullopt;
  }
}

std::optional<int64_t> extract_date_field(TimeField field, int64_t days) noexcept {
  const CivilDate date = civil_from_days(days);
  switch (field) {
    case TimeField::Day:
      return date.day;
    case TimeField::Month:
      return date.month;
    case TimeField::Quarter:
      return (date.month - 1) / 3 + 1;
    case TimeField::Year:
      return without_year_zero(date.year);
    case TimeField::Decade:
      return floor_divide<int64_t>(date.year, 10);
    case TimeField::Century:
      return number_of_span(date.year, 100);
    case TimeField::Millennium:
      return number_of_span(date.year, 1000);
    case TimeField::Dow:
      return (weekday_of(days) + 1) % 7;
    case TimeField::Isodow:
      return weekday_of(days) + 1;
    case TimeField::Doy:
      return day_of_year(days) + 1;
    case TimeField::Week:
      return day_of_year(thursday_of_week(days)) / 7 + 1;
    case TimeField::Isoyear:
      return without_year_zero(civil_from_days(thursday_of_week(days)).year);
    case TimeField::Julian:
      return days + kJulianDayOf1970;
    default:
      return std::nullopt;
  }
}

int64_t micros_of_unit(TimeField unit) noexcept {
  constexpr int64_t kMicros[] = {1, 1'000, kMicrosPerSecond, 60 * kMicrosPerSecond, 3600 * kMicrosPerSecond};
  return kMicros[static_cast<size_t>(unit)];
}

int32_t date_trunc_date(TimeField unit, int32_t days) {
  if (is_infinite_date(days) || unit <= TimeField::Day) return days;
  if (unit == TimeField::Week) return date_sub_days(days, weekday_of(days));
  const auto [year, month, day] = civil_from_days(days);
  switch (unit) {
    case TimeField::Month:
      return first_day(year, month, "date_trunc month");
    case TimeField::Quarter:
      return first_day(year, (month - 1) / 3 * 3 + 1, "date_trunc quarter");
    case TimeField::Year:
      return first_day(year, 1, "date_trunc year");
    case TimeField::Decade:
      return first_day(floor_divide<int64_t>(year, 10) * 10, 1, "date_trunc decade");
    case TimeField::Century:
      return first_day(first_year_of_span(year, 100), 1, "date_trunc century");
    default:
      return first_day(first_year_of_span(year, 1000), 1, "date_trunc millennium");
  }
}

int64_t date_trunc_timestamp(TimeField unit, int64_t micros) {
  if (is_infinite_timestamp(micros)) return micros;
  const auto [day, time] = split_timestamp(micros);
  if (is_within_day(unit)) return timestamp_from_parts(day, time - time % micros_of_unit(unit));
  return timestamp_from_parts(date_trunc_date(unit, static_cast<int32_t>(day)), 0);
}

}  // namespace vorlane
