#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "ann/distance.h"

namespace vorlane {

// How every kernel ends: the elements from `i` on, which fill no block, are added to the sum one by one.

inline double add_products(double sum, std::span<const float> a, const float* b, size_t i) noexcept {
  for (; i < a.size(); ++i) sum += double{a[i]} * b[i];
  return sum;
}

// The square of how far `a` is in dimension i from a vector, or from what a code stands for.
inline float square_at(size_t i, std::span<const float> a, const float* b) noexcept {
  const float difference = a[i] - b[i];
  return difference * difference;
}
inline float square_at(size_t i, std::span<const float> a, CodeScale scale, const uint8_t* code) noexcept {
  const float difference = (a[i] - scale.mins[i]) - static_cast<float>(code[i]) * scale.scales[i];
  return difference * difference;
}

template <class... Other>
float add_squares(float sum, size_t i, std::span<const float> a, Other... other) noexcept {
  for (; i < a.size(); ++i) sum += square_at(i, a, other...);
  return sum;
}

}  // namespace vorlane
