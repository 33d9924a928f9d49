#include "ann/kernel_tails.h"
#include "ann/kernels.h"

namespace vorlane {
namespace {

void dots(std::span<const float> a, RowList<float> rows, double* results) noexcept {
  for (const uint32_t number : rows.numbers) {
    const float* b = rows.matrix + number * a.size();
    double sums[4] = {};
    size_t i = 0;
    for (; i + 4 <= a.size(); i += 4)
      for (size_t lane = 0; lane < 4; ++lane) sums[lane] += double{a[i + lane]} * b[i + lane];
    *results++ = add_products((sums[0] + sums[2]) + (sums[1] + sums[3]), a, b, i);
  }
}

// In eight sums, since AVX2 has so many in a register.
template <class... Other>
float sum_squares(std::span<const float> a, Other... other) noexcept {
  float sums[8] = {};
  size_t i = 0;
  for (; i + 8 <= a.size(); i += 8)
    for (size_t lane = 0; lane < 8; ++lane) sums[lane] += square_at(i + lane, a, other...);
  const float all = ((sums[0] + sums[4]) + (sums[1] + sums[5])) + ((sums[2] + sums[6]) + (sums[3] + sums[7]));
  return add_squares(all, i, a, other...);
}

void squares(std::span<const float> a, RowList<float> rows, float* results) noexcept {
  for (const uint32_t number : rows.numbers) *results++ = sum_squares(a, rows.matrix + number * a.size());
}

void inner_products(std::span<const float> a, RowList<float> rows, float* results) noexcept {
  for (const uint32_t number : rows.numbers)
    *results++ = -static_cast<float>(add_products(-0.0, a, rows.matrix + number * a.size(), 0));
}

void code_squares(std::span<const float> a, CodeScale scale, RowList<uint8_t> rows, float* results) noexcept {
  for (const uint32_t number : rows.numbers)
    *results++ = sum_squares(a, scale, rows.matrix + number * a.size());
}

}  // namespace

const Kernels& portable_kernels() noexcept {
  static constexpr Kernels kKernels = {dots, squares, inner_products, code_squares};
  return kKernels;
}

}  // namespace vorlane
