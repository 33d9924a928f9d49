#pragma once

namespace vorlane {

// Division that rounds down, and the remainder that goes with it, which is never negative. `by` is positive.

template <class Integer>
constexpr Integer floor_divide(Integer value, Integer by) noexcept {
  const Integer quotient = value / by;
  return value % by < 0 ? quotient - 1 : quotient;
}

template <class Integer>
constexpr Integer floor_remainder(Integer value, Integer by) noexcept {
  const Integer remainder = value % by;
  return remainder < 0 ? remainder + by : remainder;
}

}  // namespace vorlane
