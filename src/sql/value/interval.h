#pragma once

#include <compare>
#include <cstdint>

namespace vorlane {

inline constexpr int64_t kMicrosPerSecond = 1'000'000;
inline constexpr int64_t kMicrosPerDay = 86'400 * kMicrosPerSecond;
inline constexpr int64_t kDaysPerMonth = 30;  // where a month must have a length

// A span of time as it was written: 1 month, 30 days and 2,592,000 seconds are three different ones.
struct Interval {
  int32_t months = 0;
  int32_t days = 0;
  int64_t micros = 0;

  auto operator<=>(const Interval&) const = default;

  // The length in microseconds, a month counting 30 days.
  constexpr __int128 length() const noexcept {
    return (static_cast<__int128>(months) * kDaysPerMonth + days) * kMicrosPerDay + micros;
  }
};

// The one interval that stands for all of its length.
Interval canonical_interval(const Interval& interval) noexcept;

}  // namespace vorlane
