#pragma once

#include <cstdint>
#include <string>

#include "sql/datetime/calendar.h"

namespace vorlane {

enum class DatetimeKind : uint8_t { Date, Time, TimeTz, Timestamp, TimestampTz };

const char* datetime_type_name(DatetimeKind kind) noexcept;  // "timestamptz", for messages

constexpr bool has_date(DatetimeKind kind) noexcept {
  return kind == DatetimeKind::Date || kind >= DatetimeKind::Timestamp;
}
constexpr bool has_time(DatetimeKind kind) noexcept { return kind != DatetimeKind::Date; }
constexpr bool has_offset(DatetimeKind kind) noexcept {
  return kind == DatetimeKind::TimeTz || kind == DatetimeKind::TimestampTz;
}

// A date or time that a path made of a string. What its kind does not have is zero.
struct JsonPathDatetime {
  DatetimeKind kind;
  int64_t day = 0;     // since 1970, on the clocks of its place
  int64_t micros = 0;  // since midnight; a whole day in a time that was rounded up to 24:00:00
  int32_t offset = 0;  // of the clocks, in seconds east of UTC

  // "2024-02-29T10:30:00.25-08:00". Years are astronomical: 0 is 1 BC.
  std::string to_string() const;
};

// Dates begin with 4714-11-24 BC; timestamps end with the year 294276.
inline constexpr int64_t kFirstPathDate = days_from_civil({-4713, 11, 24});
inline constexpr int64_t kLastPathDate = days_from_civil({5'874'897, 12, 31});
inline constexpr int64_t kLastPathTimestampDate = days_from_civil({294'276, 12, 31});

constexpr bool is_path_date(int64_t day) noexcept { return day >= kFirstPathDate && day <= kLastPathDate; }

constexpr bool is_path_timestamp(const DayAndTime& time) noexcept {
  return time.day >= kFirstPathDate && time.day <= kLastPathTimestampDate;
}

constexpr DayAndTime add_micros(const DayAndTime& time, int64_t micros) noexcept {
  const int64_t sum = time.micros + micros;
  return {time.day + floor_divide(sum, kMicrosPerDay), floor_remainder(sum, kMicrosPerDay)};
}

// The instant in UTC. Without an offset the value counts as UTC itself.
constexpr DayAndTime to_instant(const JsonPathDatetime& value) noexcept {
  return add_micros({value.day, value.micros}, -value.offset * kMicrosPerSecond);
}

}  // namespace vorlane
