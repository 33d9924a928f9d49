#include "sql/datetime/text.h"

#include <fmt/compile.h>

#include <cstdlib>
#include <iterator>

#include "sql/datetime/calendar.h"
#include "sql/value/value.h"

namespace vorlane {
namespace {

// Absolute values, so that it also serves a negative span behind its own sign.
void append_clock(std::string& text, const ClockTime& clock) {
  fmt::format_to(std::back_inserter(text), FMT_COMPILE("{:02}:{:02}:{:02}"), std::abs(clock.hour),
                 std::abs(clock.minute), std::abs(clock.second));
  if (clock.micros != 0)
    fmt::format_to(std::back_inserter(text), FMT_COMPILE(".{:06}"), std::abs(clock.micros));
}

// The date without the mark of its era.
void append_date(std::string& text, const CivilDate& date) {
  const int64_t year = date.year > 0 ? date.year : 1 - date.year;
  fmt::format_to(std::back_inserter(text), FMT_COMPILE("{:04}-{:02}-{:02}"), year, date.month, date.day);
}

void append_era(std::string& text, const CivilDate& date) {
  if (date.year < 1) text += " BC";
}

void append_count(std::string& text, int32_t count, const char* unit) {
  if (count == 0) return;
  const char* plural = count == 1 || count == -1 ? "" : "s";
  fmt::format_to(std::back_inserter(text), FMT_COMPILE("{}{} {}{}"), text.empty() ? "" : " ", count, unit,
                 plural);
}

}  // namespace

std::string format_date(int32_t days) {
  if (days == kDateInfinity) return "infinity";
  if (days == kDateMinusInfinity) return "-infinity";
  std::string text;
  const CivilDate date = civil_from_days(days);
  append_date(text, date);
  append_era(text, date);
  return text;
}

std::string format_time_of_day(int64_t micros) {
  std::string text;
  append_clock(text, split_time_of_day(micros));
  return text;
}

std::string format_timestamp(int64_t micros) {
  if (micros == kTimestampInfinity) return "infinity";
  if (micros == kTimestampMinusInfinity) return "-infinity";
  const DayAndTime parts = split_timestamp(micros);
  const CivilDate date = civil_from_days(parts.day);
  std::string text;
  append_date(text, date);
  text += ' ';
  append_clock(text, split_time_of_day(parts.micros));
  append_era(text, date);
  return text;
}

std::string format_interval(const Interval& interval) {
  std::string text;
  append_count(text, interval.months / 12, "year");
  append_count(text, interval.months % 12, "mon");
  append_count(text, interval.days, "day");
  if (interval.micros != 0 || text.empty()) {
    if (!text.empty()) text += ' ';
    if (interval.micros < 0) text += '-';
    append_clock(text, split_time_of_day(interval.micros));
  }
  return text;
}

std::string format_utc_offset(int32_t seconds) {
  const int32_t length = std::abs(seconds);
  std::string text =
      fmt::format(FMT_COMPILE("{}{:02}:{:02}"), seconds < 0 ? '-' : '+', length / 3600, length / 60 % 60);
  if (length % 60 != 0) fmt::format_to(std::back_inserter(text), FMT_COMPILE(":{:02}"), length % 60);
  return text;
}

}  // namespace vorlane
