#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>

#include "ann/metric.h"

namespace vorlane {

// The distances between vectors of one length. The order of their sums is fixed, since stored indexes hold
// what was computed with them. Only `l2_squared` differs in its last bits between processors.

double dot_product(std::span<const float> a, std::span<const float> b);
float l2_squared(std::span<const float> a, std::span<const float> b);
float inner_product_distance(std::span<const float> a, std::span<const float> b);
float cosine_distance(std::span<const float> a, std::span<const float> b);
float metric_distance(Metric metric, std::span<const float> a, std::span<const float> b);

// 1 - cos of two vectors with this dot product and this product of their lengths; 1 when one is zero.
float cosine_distance_of(double dot, double lengths) noexcept;

// Scales a vector to length 1, unless it is zero.
void normalize(std::span<float> vector) noexcept;

// Some rows of a matrix whose rows are as long as the vector that they are compared with.
template <class T>
struct RowList {
  const T* matrix;
  std::span<const uint32_t> numbers;
};

// One result for each row, with the bits that the functions above give, but several times as fast.
void dot_products(std::span<const float> a, RowList<float> rows, double* results) noexcept;
void l2_squared(std::span<const float> a, RowList<float> rows, float* results) noexcept;
void inner_product_distances(std::span<const float> a, RowList<float> rows, float* results) noexcept;

// What codes of 8 bits stand for: in dimension i, code * scales[i] + mins[i].
struct CodeScale {
  const float* mins;
  const float* scales;
};

void l2_squared(std::span<const float> a, CodeScale scale, RowList<uint8_t> rows, float* results) noexcept;

// Keys are in the total order of their floats, and -0 has that of 0.
constexpr uint32_t distance_key(float distance) noexcept {
  const auto bits = std::bit_cast<uint32_t>(distance + 0.0F);
  return bits >> 31 != 0 ? ~bits : bits | 0x80000000;
}

constexpr float key_value(uint32_t key) noexcept {
  return std::bit_cast<float>(key >> 31 != 0 ? key & 0x7FFFFFFF : ~key);
}

}  // namespace vorlane
