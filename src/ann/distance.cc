#include "ann/distance.h"

#include <algorithm>
#include <cmath>

#include "ann/kernel_tails.h"
#include "ann/kernels.h"
#include "base/error.h"

namespace vorlane {
namespace {

const Kernels& kernels() noexcept {
  static const Kernels& chosen = avx2_kernels() != nullptr ? *avx2_kernels() : portable_kernels();
  return chosen;
}

RowList<float> one_row(std::span<const float> vector) noexcept {
  static constexpr uint32_t kFirst[] = {0};
  return {vector.data(), kFirst};
}

}  // namespace

double dot_product(std::span<const float> a, std::span<const float> b) {
  VORLANE_CHECK(a.size() == b.size(), "cosine vectors must have equal lengths");
  double result;
  dot_products(a, one_row(b), &result);
  return result;
}

float l2_squared(std::span<const float> a, std::span<const float> b) {
  VORLANE_CHECK(a.size() == b.size(), "L2 vectors must have equal lengths");
  float result;
  l2_squared(a, one_row(b), &result);
  return result;
}

float inner_product_distance(std::span<const float> a, std::span<const float> b) {
  VORLANE_CHECK(a.size() == b.size(), "inner-product vectors must have equal lengths");
  float result;
  inner_product_distances(a, one_row(b), &result);
  return result;
}

float cosine_distance(std::span<const float> a, std::span<const float> b) {
  return cosine_distance_of(dot_product(a, b), std::sqrt(dot_product(b, b)) * std::sqrt(dot_product(a, a)));
}

float metric_distance(Metric metric, std::span<const float> a, std::span<const float> b) {
  if (metric == Metric::L2) return l2_squared(a, b);
  return metric == Metric::Inner ? inner_product_distance(a, b) : cosine_distance(a, b);
}

float cosine_distance_of(double dot, double lengths) noexcept {
  return lengths == 0 ? 1 : static_cast<float>(1 - std::clamp(dot / lengths, -1.0, 1.0));
}

void normalize(std::span<float> vector) noexcept {
  const double length = std::sqrt(add_products(-0.0, vector, vector.data(), 0));
  if (length > 0)
    for (float& value : vector) value = static_cast<float>(value / length);
}

void dot_products(std::span<const float> a, RowList<float> rows, double* results) noexcept {
  kernels().dot_products(a, rows, results);
}

void l2_squared(std::span<const float> a, RowList<float> rows, float* results) noexcept {
  kernels().l2_squared(a, rows, results);
}

void inner_product_distances(std::span<const float> a, RowList<float> rows, float* results) noexcept {
  kernels().inner_product_distances(a, rows, results);
}

void l2_squared(std::span<const float> a, CodeScale scale, RowList<uint8_t> rows, float* results) noexcept {
  kernels().l2_squared_to_codes(a, scale, rows, results);
}

}  // namespace vorlane
