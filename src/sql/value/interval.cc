#include "sql/value/interval.h"

#include <algorithm>
#include <limits>

#include "base/floor_divide.h"

namespace vorlane {

Interval canonical_interval(const Interval& interval) noexcept {
  constexpr __int128 kLeast = std::numeric_limits<int64_t>::min();
  constexpr __int128 kGreatest = std::numeric_limits<int64_t>::max();
  const __int128 length = interval.length();
  if (length >= kLeast && length <= kGreatest) return {0, 0, static_cast<int64_t>(length)};

  // As many whole days as fit go into the microseconds; the rest becomes months and days.
  const __int128 days = floor_divide<__int128>(length, kMicrosPerDay);
  const __int128 rest = length - days * kMicrosPerDay;
  const __int128 taken = length > 0 ? (kGreatest - rest) / kMicrosPerDay : -((rest - kLeast) / kMicrosPerDay);
  const __int128 left = days - taken;
  const __int128 months =
      std::clamp<__int128>(floor_divide<__int128>(left, kDaysPerMonth), std::numeric_limits<int32_t>::min(),
                           std::numeric_limits<int32_t>::max());
  return {static_cast<int32_t>(months), static_cast<int32_t>(left - months * kDaysPerMonth),
          static_cast<int64_t>(rest + taken * kMicrosPerDay)};
}

}  // namespace vorlane
