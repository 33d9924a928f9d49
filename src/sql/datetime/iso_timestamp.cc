#include "sql/datetime/iso_timestamp.h"

#include <algorithm>
#include <cstdlib>

#include "sql/datetime/calendar.h"
#include "sql/datetime/scanner.h"
#include "sql/datetime/zone.h"

namespace vorlane {
namespace {

constexpr int32_t kOffsetLimit = 26 * 3600;

// What stands in brackets behind a date and time.
struct Annotations {
  std::optional<TimeZone> zone;
  bool demands_the_unknown = false;  // a tag marked as critical, none of which this system knows
};

// Four digits, or a sign and six.
std::optional<int> take_year(Scanner& text) {
  const auto sign = text.take_sign();
  if (!sign) return text.take_number(4, 4);
  const auto year = text.take_number(6, 6);
  if (!year || *year > 9999 || (*year == 0 && *sign < 0)) return std::nullopt;
  return *sign * *year;
}

std::optional<int64_t> take_date(Scanner& text) {
  const auto year = take_year(text);
  if (!year) return std::nullopt;
  const bool hyphens = text.take('-');
  const auto month = text.take_number(2, 2);
  if (!month || text.take('-') != hyphens) return std::nullopt;
  const auto day = text.take_number(2, 2);
  if (!day) return std::nullopt;
  return civil_to_days(*year, *month, *day);
}

// Two digits below `limit`.
std::optional<int> take_part(Scanner& text, int limit) {
  const auto part = text.take_number(2, 2);
  if (!part || *part >= limit) return std::nullopt;
  return part;
}

// Hours, and minutes and seconds where they are written, with colons between them or without.
struct ClockParts {
  int hour = 0, minute = 0, second = 0;
  int64_t nanos = 0;
};

std::optional<ClockParts> take_clock(Scanner& text, int hour_limit, int second_limit) {
  ClockParts parts;
  const auto hour = take_part(text, hour_limit);
  if (!hour) return std::nullopt;
  parts.hour = *hour;
  const bool colons = text.take(':');
  if (!colons && !is_ascii_digit(text.peek())) return parts;
  const auto minute = take_part(text, 60);
  if (!minute) return std::nullopt;
  parts.minute = *minute;
  if (colons ? !text.take(':') : !is_ascii_digit(text.peek())) return parts;
  const auto second = take_part(text, second_limit);
  if (!second) return std::nullopt;
  parts.second = *second;
  if (!text.take('.') && !text.take(',')) return parts;
  const auto fraction = text.take_fraction();
  if (!fraction) return std::nullopt;
  parts.nanos = *fraction;
  return parts;
}

std::optional<int64_t> take_time_of_day(Scanner& text) {
  const auto clock = take_clock(text, 24, 61);
  if (!clock) return std::nullopt;
  const int second = std::min(clock->second, 59);  // a leap second is the one before it
  return (clock->hour * 3600 + clock->minute * 60 + second) * kMicrosPerSecond +
         micros_of_fraction(clock->nanos);
}

std::optional<int32_t> take_numeric_offset(Scanner& text) {
  const auto sign = text.take_sign();
  if (!sign) return std::nullopt;
  const auto clock = take_clock(text, 26, 60);
  if (!clock) return std::nullopt;
  const int32_t length =
      clock->hour * 3600 + clock->minute * 60 + clock->second + (clock->nanos >= 500'000'000 ? 1 : 0);
  if (length >= kOffsetLimit) return std::nullopt;
  return *sign * length;
}

std::optional<int32_t> take_offset(Scanner& text) {
  if (text.take('Z') || text.take('z')) return 0;
  return take_numeric_offset(text);
}

std::optional<TimeZone> read_zone(std::string_view name) {
  Scanner text(name);
  const auto offset = take_numeric_offset(text);
  if (offset && text.at_end()) return TimeZone::fixed(*offset);
  return TimeZone::named(name);
}

std::optional<Annotations> read_annotations(std::string_view text) {
  Annotations annotations;
  for (bool first = true; !text.empty(); first = false) {
    const size_t end = text.find(']');
    if (text.front() != '[' || end == std::string_view::npos) return std::nullopt;
    std::string_view content = text.substr(1, end - 1);
    const bool critical = content.starts_with('!');
    if (critical) content.remove_prefix(1);
    if (content.find('=') != std::string_view::npos) {
      annotations.demands_the_unknown |= critical;
    } else if (first) {
      annotations.zone = read_zone(content);
    } else {
      return std::nullopt;
    }
    text.remove_prefix(end + 1);
  }
  return annotations;
}

// People write the offsets of old local times in whole minutes; the zone knows the seconds.
int32_t exact_offset(int32_t written, const TimeZone& zone, int64_t local) {
  const LocalOffsets offsets = zone.offsets_of_local(local);
  for (const int32_t offset : {offsets.before, offsets.after}) {
    const int32_t minutes = (std::abs(offset) + 30) / 60;
    if (written == (offset < 0 ? -60 : 60) * minutes) return offset;
  }
  return written;
}

}  // namespace

std::optional<int64_t> read_iso_instant(std::string_view text) {
  Scanner scanner(text);
  const auto day = take_date(scanner);
  if (!day) return std::nullopt;

  int64_t time = 0;
  std::optional<int32_t> offset;
  if (scanner.take('T') || scanner.take('t') || scanner.take(' ')) {
    const auto written = take_time_of_day(scanner);
    if (!written) return std::nullopt;
    time = *written;
    if (!scanner.at_end() && scanner.peek() != '[') {
      offset = take_offset(scanner);
      if (!offset) return std::nullopt;
    }
  }
  const auto annotations = read_annotations(scanner.rest());
  if (!annotations) return std::nullopt;

  const int64_t local = *day * kMicrosPerDay + time;
  const int64_t local_seconds = floor_divide(local, kMicrosPerSecond);
  if (offset) {
    if (annotations->zone) offset = exact_offset(*offset, *annotations->zone, local_seconds);
  } else if (annotations->zone && !annotations->demands_the_unknown) {
    offset = annotations->zone->offsets_of_local(local_seconds).before;
  } else {
    return std::nullopt;
  }
  return local - *offset * kMicrosPerSecond;
}

}  // namespace vorlane
