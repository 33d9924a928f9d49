#pragma once

#include <cstdint>

#include "sql/datetime/calendar.h"
#include "sql/datetime/zone.h"

namespace vorlane {

// Timestamps on the clocks of a time zone. All are microseconds since 1970: instants in UTC, local times as
// the clock shows them.

// The instants that functions of zones and formats accept: whole years in UTC, since 9999-12-31 often stands
// for "without end".
inline constexpr int64_t kFirstInstant = days_from_civil({-9999, 1, 1}) * kMicrosPerDay;
inline constexpr int64_t kLastInstant = days_from_civil({10'000, 1, 1}) * kMicrosPerDay - 1;
inline constexpr char kInstantOutOfRange[] = "the instant is not within the years -9999 to 9999";

constexpr bool is_instant_in_range(int64_t instant) noexcept {
  return instant >= kFirstInstant && instant <= kLastInstant;
}

inline int64_t offset_micros_at(int64_t instant, const TimeZone& zone) {
  return zone.offset_at(floor_divide(instant, kMicrosPerSecond)) * kMicrosPerSecond;
}

// A local time that the clocks skip moves past the gap; of one that occurs twice the first is taken.
inline int64_t local_to_instant(int64_t local, const TimeZone& zone) {
  return local - zone.offsets_of_local(floor_divide(local, kMicrosPerSecond)).before * kMicrosPerSecond;
}

// The date and the time of day that a zone shows at an instant. Fails with `InvalidTimestampLiteral` for one
// that is out of range.
DayAndTime timestamp_to_local_parts(int64_t instant, const TimeZone& zone);

}  // namespace vorlane
