#include "sql/datetime/functions.h"

#include <fmt/format.h>

#include <cmath>
#include <limits>
#include <optional>
#include <string>

#include "base/ascii.h"
#include "sql/datetime/arithmetic.h"
#include "sql/datetime/fields.h"
#include "sql/datetime/local_time.h"
#include "sql/datetime/zone_text.h"
#include "sql/value/real_text.h"
#include "sql/value/sql_error.h"
#include "sql/value/type_mismatch.h"

namespace vorlane {
namespace {

// Of an infinite date, fields that grow with it are infinite too, and fields that come round are unknown.
Value extract_from_infinity(TimeField field, bool positive) {
  switch (field) {
    case TimeField::Year:
    case TimeField::Decade:
    case TimeField::Century:
    case TimeField::Millennium:
    case TimeField::Epoch:
    case TimeField::Isoyear:
    case TimeField::Julian: {
      constexpr double kInfinity = std::numeric_limits<double>::infinity();
      return Value::real(positive ? kInfinity : -kInfinity);
    }
    default:
      return Value();
  }
}

std::optional<Value> to_value(std::optional<int64_t> integer) {
  return integer ? std::optional(Value::integer(*integer)) : std::nullopt;
}

std::optional<Value> extract_from_date(TimeField field, int32_t days) {
  if (is_infinite_date(days)) return extract_from_infinity(field, days > 0);
  if (is_within_day(field)) return Value::integer(0);
  if (field == TimeField::Epoch) return Value::integer(int64_t{days} * 86'400);
  return to_value(extract_date_field(field, days));
}

std::optional<Value> extract_from_timestamp(TimeField field, int64_t micros) {
  if (is_infinite_timestamp(micros)) return extract_from_infinity(field, micros > 0);
  if (field == TimeField::Epoch) return extract_time_field(field, micros);
  const auto [day, time] = split_timestamp(micros);
  if (is_within_day(field)) return extract_time_field(field, time);
  const auto number = extract_date_field(field, day);
  if (field == TimeField::Julian && time != 0)
    return Value::real(static_cast<double>(*number) + static_cast<double>(time) / kMicrosPerDay);
  return to_value(number);
}

double epoch_of(const Interval& interval) {
  const double days = interval.days + (interval.months % 12) * 30.0 + (interval.months / 12) * 365.25;
  return static_cast<double>(interval.micros) / 1e6 + days * 86'400;
}

std::optional<Value> extract_from_interval(TimeField field, const Interval& interval) {
  switch (field) {
    case TimeField::Year:
      return Value::integer(interval.months / 12);
    case TimeField::Month:
      return Value::integer(interval.months % 12);
    case TimeField::Day:
      return Value::integer(interval.days);
    case TimeField::Hour:
    case TimeField::Minute:
    case TimeField::Second:
    case TimeField::Microseconds:
      return extract_time_field(field, interval.micros);
    case TimeField::Epoch:
      return Value::real(epoch_of(interval));
    default:
      return std::nullopt;
  }
}

int32_t months_of_unit(TimeField unit) {
  switch (unit) {
    case TimeField::Month:
      return 1;
    case TimeField::Quarter:
      return 3;
    case TimeField::Year:
      return 12;
    case TimeField::Decade:
      return 120;
    case TimeField::Century:
      return 1'200;
    default:
      return 12'000;
  }
}

// None for weeks, which neither months nor days consist of.
std::optional<Interval> trunc_interval(TimeField unit, const Interval& interval) {
  const auto& [months, days, micros] = interval;
  if (is_within_day(unit)) return Interval{months, days, micros - micros % micros_of_unit(unit)};
  if (unit == TimeField::Day) return Interval{months, days, 0};
  if (unit == TimeField::Week) return std::nullopt;
  return Interval{months - months % months_of_unit(unit), 0, 0};
}

TimeField truncation_unit(std::string_view name) {
  const auto unit = find_truncation_unit(name);
  if (!unit) throw SqlError(SqlError::InvalidDateTruncUnit, ascii_lower(name));
  return *unit;
}

int64_t trunc_time(std::string_view unit_name, int64_t micros) {
  const auto unit = find_truncation_unit(unit_name);
  if (!unit || !is_within_day(*unit))
    throw SqlError(SqlError::InvalidDateTruncUnit,
                   fmt::format("{} is invalid for TIME", ascii_lower(unit_name)));
  return micros - micros % micros_of_unit(*unit);
}

// Moves whole amounts of the lower field into the upper one.
template <class Lower>
void carry(Lower& lower, Lower size, int32_t& upper) {
  if (__builtin_add_overflow(upper, lower / size, &upper)) throw invalid_value("interval out of range");
  lower %= size;
}

// Moves one amount back or forth when the signs of the fields disagree.
template <class Lower>
void align_signs(Lower& lower, Lower size, int32_t& upper) {
  if (lower < 0 && upper > 0) {
    lower += size;
    --upper;
  } else if (lower > 0 && upper < 0) {
    lower -= size;
    ++upper;
  }
}

constexpr int32_t kDaysOfMonth = static_cast<int32_t>(kDaysPerMonth);

// MAKE_TIME's seconds in microseconds; none when they are not 0 to 60.
std::optional<int64_t> micros_of_seconds(const Value& seconds) {
  double micros;
  switch (seconds.tag()) {
    case ValueTag::Integer:
      micros = static_cast<double>(seconds.as_integer()) * 1e6;
      break;
    case ValueTag::Real:
      micros = std::nearbyint(seconds.as_real() * 1e6);
      break;
    default:
      throw type_mismatch("numeric seconds", seconds);
  }
  if (!(micros >= 0 && micros <= 60e6)) return std::nullopt;
  return static_cast<int64_t>(micros);
}

std::string number_text(const Value& number) {
  return number.tag() == ValueTag::Real ? format_real(number.as_real()) : fmt::to_string(number.as_integer());
}

}  // namespace

int32_t eval_current_date(const StatementContext& context) { return context.date; }

int64_t eval_current_time(const StatementContext& context) {
  return timestamp_to_local_parts(context.clock, context.zone).micros;
}

int64_t current_local_timestamp(const StatementContext& context) {
  const auto [day, time] = timestamp_to_local_parts(context.clock, context.zone);
  return timestamp_from_parts(day, time);
}

int64_t apply_time_precision(int64_t micros, int64_t precision) {
  int64_t unit = 1;
  for (int64_t digits = precision; digits < 6; ++digits) unit *= 10;
  int64_t sum;
  if (__builtin_add_overflow(micros, micros < 0 ? -unit / 2 : unit / 2, &sum))
    throw SqlError(SqlError::IntegerOverflow);
  return sum - sum % unit;
}

int64_t timestamp_arg(const Value& value) {
  switch (value.tag()) {
    case ValueTag::Date:
      return date_to_timestamp(value.as_date());
    case ValueTag::Timestamp:
      return value.as_timestamp();
    default:
      throw type_mismatch("TIMESTAMP or DATE", value);
  }
}

int64_t finite_timestamp_arg(const Value& value, const char* function) {
  const int64_t micros = timestamp_arg(value);
  if (is_infinite_timestamp(micros))
    throw invalid_value(fmt::format("{} is not defined for infinite timestamps", function));
  return micros;
}

Value eval_extract(std::string_view name, const Value& source) {
  const auto field = find_time_field(name);
  std::optional<Value> extracted;
  switch (source.tag()) {
    case ValueTag::Time:
      if (field) extracted = extract_time_field(*field, source.as_time());
      break;
    case ValueTag::Date:
      if (field) extracted = extract_from_date(*field, source.as_date());
      break;
    case ValueTag::Timestamp:
      if (field) extracted = extract_from_timestamp(*field, source.as_timestamp());
      break;
    case ValueTag::Interval:
      if (field) extracted = extract_from_interval(*field, source.as_interval());
      break;
    default:
      throw type_mismatch("temporal type", source);
  }
  if (!extracted)
    throw SqlError(SqlError::InvalidExtractField,
                   fmt::format("{} from {}", ascii_lower(name), tag_name(source.tag())));
  return *std::move(extracted);
}

Value date_trunc_value(std::string_view unit, const Value& value) {
  switch (value.tag()) {
    case ValueTag::Time:
      return Value::time(trunc_time(unit, value.as_time()));
    case ValueTag::Date:
      if (is_infinite_date(value.as_date())) return value;
      return Value::date(date_trunc_date(truncation_unit(unit), value.as_date()));
    case ValueTag::Timestamp:
      if (is_infinite_timestamp(value.as_timestamp())) return value;
      return Value::timestamp(date_trunc_timestamp(truncation_unit(unit), value.as_timestamp()));
    case ValueTag::Interval: {
      const auto truncated = trunc_interval(truncation_unit(unit), value.as_interval());
      if (!truncated) throw SqlError(SqlError::InvalidDateTruncUnit, ascii_lower(unit));
      return Value::interval(*truncated);
    }
    default:
      throw type_mismatch("temporal type", value);
  }
}

int64_t date_trunc_in_zone(std::string_view unit_name, int64_t timestamp, std::string_view zone) {
  const TimeZone clocks = parse_time_zone(zone);
  if (is_infinite_timestamp(timestamp)) return timestamp;
  if (!is_instant_in_range(timestamp)) throw invalid_value(fmt::format("ts: {}", kInstantOutOfRange));
  const int64_t offset = offset_micros_at(timestamp, clocks);
  const TimeField unit = truncation_unit(unit_name);
  const int64_t local = date_trunc_timestamp(unit, timestamp + offset);
  // An hour that occurs twice stays the one it was; a day begins at its own midnight, whose offset may
  // differ.
  if (is_within_day(unit)) return local - offset;
  const int64_t truncated = local_to_instant(local, clocks);
  if (!is_instant_in_range(truncated)) throw invalid_value(kInstantOutOfRange);
  return truncated;
}

Interval eval_justify_days(Interval interval) {
  carry(interval.days, kDaysOfMonth, interval.months);
  align_signs(interval.days, kDaysOfMonth, interval.months);
  return interval;
}

Interval eval_justify_hours(Interval interval) {
  carry(interval.micros, kMicrosPerDay, interval.days);
  align_signs(interval.micros, kMicrosPerDay, interval.days);
  return interval;
}

Interval eval_justify_interval(Interval interval) {
  auto& [months, days, micros] = interval;
  // First the days, so that time carried into them cannot overflow where the result fits.
  if ((days > 0 && micros > 0) || (days < 0 && micros < 0)) carry(days, kDaysOfMonth, months);
  carry(micros, kMicrosPerDay, days);
  carry(days, kDaysOfMonth, months);
  if (months > 0 && (days < 0 || (days == 0 && micros < 0))) {
    days += kDaysOfMonth;
    --months;
  } else if (months < 0 && (days > 0 || (days == 0 && micros > 0))) {
    days -= kDaysOfMonth;
    ++months;
  }
  align_signs(micros, kMicrosPerDay, days);
  return interval;
}

int32_t make_date_from_fields(const char* maker, int64_t year, int64_t month, int64_t day) {
  const int64_t astronomical = year < 0 ? year + 1 : year;
  const auto days = year == 0 ? std::nullopt : civil_to_days(astronomical, month, day);
  if (!days)
    throw SqlError(SqlError::InvalidDateLiteral,
                   fmt::format("{}: date field value out of range: {}-{}-{}", maker, year, month, day));
  return *days;
}

int64_t make_time_from_fields(const char* maker, int64_t hour, int64_t minute, const Value& seconds) {
  const auto micros = micros_of_seconds(seconds);
  if (micros && hour >= 0 && hour <= 24 && minute >= 0 && minute <= 59) {
    const int64_t time = (hour * 60 + minute) * 60 * kMicrosPerSecond + *micros;
    if (time <= kMicrosPerDay) return time;
  }
  throw SqlError(SqlError::InvalidTimeLiteral, fmt::format("{}: time field value out of range: {}:{}:{}",
                                                           maker, hour, minute, number_text(seconds)));
}

Interval timestamp_age(int64_t a, int64_t b) {
  if (is_infinite_timestamp(a) || is_infinite_timestamp(b))
    throw invalid_value("cannot subtract infinite timestamps");
  const auto [late_day, late_time] = split_timestamp(std::max(a, b));
  const auto [early_day, early_time] = split_timestamp(std::min(a, b));
  const CivilDate late = civil_from_days(late_day);
  const CivilDate early = civil_from_days(early_day);

  int64_t months = (late.year - early.year) * 12 + late.month - early.month;
  int32_t days = late.day - early.day;
  int64_t time = late_time - early_time;
  if (time < 0) {
    time += kMicrosPerDay;
    --days;
  }
  while (days < 0) {
    days += days_in_month(early.year, early.month);
    --months;
  }
  const Interval age{static_cast<int32_t>(months), days, time};
  return a >= b ? age : interval_negate(age);
}

}  // namespace vorlane
