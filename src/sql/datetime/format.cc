#include "sql/datetime/format.h"

#include <fmt/compile.h>

#include <iterator>

#include "base/utf8.h"
#include "sql/datetime/arithmetic.h"
#include "sql/datetime/local_time.h"
#include "sql/datetime/text.h"
#include "sql/datetime/zone_text.h"
#include "sql/value/sql_error.h"
#include "sql/value/type_mismatch.h"

namespace vorlane {
namespace {

// An instant with everything that a template can show of it.
struct Moment {
  int64_t instant;
  int32_t offset;
  int64_t day;
  CivilDate date;
  ClockTime clock;

  Moment(int64_t instant, int32_t offset) : instant(instant), offset(offset) {
    const auto [local_day, time] = split_timestamp(instant + offset * kMicrosPerSecond);
    day = local_day;
    date = civil_from_days(day);
    clock = split_time_of_day(time);
  }

  int weekday() const { return weekday_of(day); }  // Monday 0
  int64_t day_of_year() const { return day - days_from_civil({date.year, 1, 1}); }
  int64_t thursday() const { return day - weekday() + 3; }  // decides to which year a week belongs
  int64_t week_year() const { return civil_from_days(thursday()).year; }
  int64_t iso_week() const { return (thursday() - days_from_civil({week_year(), 1, 1})) / 7 + 1; }
  int64_t hour_of_twelve() const { return (clock.hour + 11) % 12 + 1; }
};

// Writes one moment by templates.
class Formatter {
 public:
  explicit Formatter(const Moment& moment) : moment_(moment) {}

  // The first specifier that does not exist, or nothing.
  std::string_view write(std::string_view format) {
    while (true) {
      const size_t percent = format.find('%');
      if (percent >= format.size() - 1) break;  // one at the end stands for itself
      text_ += format.substr(0, percent);
      format.remove_prefix(percent + 1);
      const size_t length = format.starts_with(":z") ? 2 : decode_scalar(format).length;
      const std::string_view specifier = format.substr(0, length);
      if (!write_specifier(specifier)) return specifier;
      format.remove_prefix(length);
    }
    text_ += format;
    return {};
  }

  std::string take_text() { return std::move(text_); }

 private:
  bool write_specifier(std::string_view specifier) {
    const auto& [year, month, day] = moment_.date;
    const auto& [hour, minute, second, micros] = moment_.clock;
    const int weekday = moment_.weekday();
    if (specifier == ":z") return write_text(format_utc_offset(moment_.offset));
    switch (specifier.front()) {
      case 'a':
        return write_text(kWeekdayNames[weekday].substr(0, 3));
      case 'A':
        return write_text(kWeekdayNames[weekday]);
      case 'b':
        return write_text(kMonthNames[month - 1].substr(0, 3));
      case 'B':
        return write_text(kMonthNames[month - 1]);
      case 'C':
        return write_number(floor_divide<int64_t>(year, 100), 2);
      case 'd':
        return write_number(day, 2);
      case 'D':
        return write("%m/%d/%y").empty();
      case 'e':
        return write_padded(day);
      case 'f':
        return write_number(micros, 6);
      case 'F':
        return write("%Y-%m-%d").empty();
      case 'g':
        return write_number(floor_remainder<int64_t>(moment_.week_year(), 100), 2);
      case 'G':
        return write_number(moment_.week_year(), 4);
      case 'H':
        return write_number(hour, 2);
      case 'I':
        return write_number(moment_.hour_of_twelve(), 2);
      case 'j':
        return write_number(moment_.day_of_year() + 1, 3);
      case 'J':
        return write_text(fmt::to_string(julian_day(moment_.instant)));
      case 'k':
        return write_padded(hour);
      case 'l':
        return write_padded(moment_.hour_of_twelve());
      case 'm':
        return write_number(month, 2);
      case 'M':
        return write_number(minute, 2);
      case 'n':
        return write_text("\n");
      case 'p':
        return write_text(hour < 12 ? "AM" : "PM");
      case 'R':
        return write("%H:%M").empty();
      case 's':
        return write_number(moment_.instant / kMicrosPerSecond, 1);
      case 'S':
        return write_number(second, 2);
      case 'T':
        return write("%H:%M:%S").empty();
      case 'u':
        return write_number(weekday + 1, 1);
      case 'U':
        return write_number((moment_.day_of_year() + 7 - (weekday + 1) % 7) / 7, 2);
      case 'V':
        return write_number(moment_.iso_week(), 2);
      case 'w':
        return write_number((weekday + 1) % 7, 1);
      case 'W':
        return write_number((moment_.day_of_year() + 7 - weekday) / 7, 2);
      case 'y':
        return write_number(floor_remainder<int64_t>(year, 100), 2);
      case 'Y':
        return write_number(year, 4);
      case 'z':
        return write_text("+0000");
      case 'Z':
        return write_text("UTC");
      case '%':
        return write_text("%");
      default:
        return false;
    }
  }

  bool write_text(std::string_view text) {
    text_ += text;
    return true;
  }
  // With zeros up to the number of digits.
  bool write_number(int64_t number, int digits) {
    if (number < 0) text_ += '-';
    const fmt::format_int all(std::abs(number));
    if (static_cast<int>(all.size()) < digits) text_.append(digits - all.size(), '0');
    text_.append(all.data(), all.size());
    return true;
  }
  bool write_padded(int64_t number) {
    fmt::format_to(std::back_inserter(text_), FMT_COMPILE("{:2}"), number);
    return true;
  }

  const Moment& moment_;
  std::string text_;
};

// A time of day counts as one on 1970-01-01.
int64_t instant_of(const Value& value) {
  switch (value.tag()) {
    case ValueTag::Time:
      return value.as_time();
    case ValueTag::Date:
      return date_to_timestamp(value.as_date());
    case ValueTag::Timestamp:
      return value.as_timestamp();
    default:
      throw type_mismatch("temporal value", value);
  }
}

}  // namespace

std::string timestamp_in_zone_text(int64_t timestamp, std::string_view zone) {
  if (is_infinite_timestamp(timestamp)) return format_timestamp(timestamp);
  const TimeZone clocks = parse_time_zone(zone);
  if (!is_instant_in_range(timestamp))
    throw SqlError(SqlError::InvalidTimestampLiteral, fmt::format("{}: {}", timestamp, kInstantOutOfRange));
  const Moment moment(timestamp, clocks.offset_at(floor_divide(timestamp, kMicrosPerSecond)));
  Formatter formatter(moment);
  formatter.write(moment.clock.micros == 0 ? "%Y-%m-%d %H:%M:%S%:z" : "%Y-%m-%d %H:%M:%S.%f%:z");
  return formatter.take_text();
}

std::string strftime_format(std::string_view format, const Value& value) {
  const int64_t instant = instant_of(value);
  if (!is_instant_in_range(instant)) throw invalid_value(fmt::format("ts: {}", kInstantOutOfRange));
  const Moment moment(instant, 0);
  Formatter formatter(moment);
  const std::string_view unknown = formatter.write(format);
  if (!unknown.empty())
    throw invalid_value(fmt::format("strftime: invalid format '{}': there is no %{}", format, unknown));
  return formatter.take_text();
}

}  // namespace vorlane
