#pragma once

#include <bit>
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

// The last bits of a scale are left out. So its product with a code is exact, and it makes no difference
// whether a processor rounds that before it goes on.
inline constexpr uint32_t kExactScale = 0xFFFFFF00;

// The square of how far `a` is in dimension i from a vector, or from what a code stands for.
inline float square_at(size_t i, std::span<const float> a, const float* b) noexcept {
  const float difference = a[i] - b[i];
  return difference * difference;
}
inline float square_at(size_t i, std::span<const float> a, CodeScale scale, const uint8_t* code) noexcept {
  const auto step = std::bit_cast<float>(std::bit_cast<uint32_t>(scale.scales[i]) & kExactScale);
  const float difference = (a[i] - scale.mins[i]) - static_cast<float>(code[i]) * step;
  return difference * difference;
}

template <class... Other>
float add_squares(float sum, size_t i, std::span<const float> a, Other... other) noexcept {
  for (; i < a.size(); ++i) sum += square_at(i, a, other...);
  return sum;
}

}  // namespace vorlane
