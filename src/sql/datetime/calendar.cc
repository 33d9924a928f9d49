#include "sql/datetime/calendar.h"

#include "sql/value/value.h"

namespace vorlane {

std::optional<int32_t> civil_to_days(int64_t year, int64_t month, int64_t day) noexcept {
  constexpr int64_t kBeyondEveryDate = 10'000'000;  // keeps the day count within 64 bits
  if (year < -kBeyondEveryDate || year > kBeyondEveryDate || !is_valid_date(year, month, day))
    return std::nullopt;
  const int64_t days = days_from_civil({year, static_cast<int>(month), static_cast<int>(day)});
  if (days <= kDateMinusInfinity || days >= kDateInfinity) return std::nullopt;
  return static_cast<int32_t>(days);
}

}  // namespace vorlane
