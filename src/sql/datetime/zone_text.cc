#include "sql/datetime/zone_text.h"

#include <fmt/format.h>

#include <optional>

#include "base/ascii.h"
#include "base/utf8.h"
#include "sql/datetime/scanner.h"
#include "sql/datetime/text.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

constexpr int32_t kOffsetLimit = 16 * 3600;

bool is_in_range(int32_t seconds_east) { return seconds_east > -kOffsetLimit && seconds_east < kOffsetLimit; }

std::string range_message(int32_t seconds_east) {
  return fmt::format("UTC offset {} is outside PostgreSQL's -15:59:59..+15:59:59 range",
                     format_utc_offset(seconds_east));
}

// "+05", "+0530", "+5:30" or "+05:30:15" in seconds.
std::optional<int32_t> read_offset(std::string_view text) {
  Scanner scanner(text);
  const auto sign = scanner.take_sign();
  if (!sign) return std::nullopt;
  std::optional<int> hour, minute = 0, second = 0;
  if (text.find(':') == std::string_view::npos) {
    hour = scanner.take_number(2, 2);
    if (!scanner.at_end()) minute = scanner.take_number(2, 2);
  } else {
    hour = scanner.take_number(1, 9);
    minute = scanner.take(':') ? scanner.take_number(1, 9) : std::nullopt;
    if (scanner.take(':')) second = scanner.take_number(1, 9);
  }
  const bool valid = scanner.at_end() && hour && minute && second;
  if (!valid || *hour > 23 || *minute > 59 || *second > 59) return std::nullopt;
  return *sign * (*hour * 3600 + *minute * 60 + *second);
}

bool is_posix_form(std::string_view text) {
  for (const char* prefix : {"utc+", "utc-", "gmt+", "gmt-"})
    if (starts_with_ignore_case(text, prefix)) return true;
  return false;
}

// What to answer when a text names no zone.
std::string unknown_message(std::string_view text) {
  if (is_posix_form(trim_white_space(text)))
    return fmt::format("{}: ambiguous POSIX form; use ISO-8601 offset like '+05:00' or a named zone", text);
  const char* hint = TimeZone::names().empty() ? " (this system has no time zone database)" : "";
  return fmt::format("{}: not a recognized IANA name or ISO-8601 offset{}", text, hint);
}

}  // namespace

TimeZone parse_time_zone(std::string_view text) {
  const std::string_view trimmed = trim_white_space(text);
  if (const auto zone = TimeZone::named(trimmed)) return *zone;
  if (equals_ignore_case(trimmed, "z")) return TimeZone();
  const auto offset = read_offset(trimmed);
  if (!offset) throw SqlError(SqlError::InvalidTimezone, unknown_message(text));
  if (!is_in_range(*offset))
    throw SqlError(SqlError::InvalidTimezone, fmt::format("{}: {}", text, range_message(*offset)));
  return TimeZone::fixed(*offset);
}

TimeZone time_zone_from_offset_seconds(int32_t seconds_east) {
  if (!is_in_range(seconds_east)) throw SqlError(SqlError::InvalidTimezone, range_message(seconds_east));
  return TimeZone::fixed(seconds_east);
}

}  // namespace vorlane
