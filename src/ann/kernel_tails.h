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

inline float add_squares(float sum, std::span<const float> a, const float* b, size_t i) noexcept {
  for (; i < a.size(); ++i) sum += (a[i] - b[i]) * (a[i] - b[i]);
  return sum;
}

// No std::fma here: a processor that cannot fuse takes 28 times as long for it. These distances only choose
// what is then compared exactly.
inline float add_squares(float sum, std::span<const float> a, CodeScale scale, const uint8_t* code,
                         size_t i) noexcept {
  for (; i < a.size(); ++i) {
    const float difference = a[i] - (static_cast<float>(code[i]) * scale.scales[i] + scale.mins[i]);
    sum += difference * difference;
  }
  return sum;
}

}  // namespace vorlane
