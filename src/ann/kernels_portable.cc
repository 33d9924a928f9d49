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

void squares(std::span<const float> a, RowList<float> rows, float* results) noexcept {
  for (const uint32_t number : rows.numbers) {
    const float* b = rows.matrix + number * a.size();
    float sums[4] = {};
    size_t i = 0;
    for (; i + 4 <= a.size(); i += 4) {
      for (size_t lane = 0; lane < 4; ++lane) {
        const float difference = a[i + lane] - b[i + lane];
        sums[lane] += difference * difference;
      }
    }
    *results++ = add_squares((sums[0] + sums[1]) + (sums[2] + sums[3]), a, b, i);
  }
}

void inner_products(std::span<const float> a, RowList<float> rows, float* results) noexcept {
  for (const uint32_t number : rows.numbers)
    *results++ = -static_cast<float>(add_products(-0.0, a, rows.matrix + number * a.size(), 0));
}

void code_squares(std::span<const float> a, CodeScale scale, RowList<uint8_t> rows, float* results) noexcept {
  for (const uint32_t number : rows.numbers)
    *results++ = add_squares(-0.0F, a, scale, rows.matrix + number * a.size(), 0);
}

}  // namespace

const Kernels& portable_kernels() noexcept {
  static constexpr Kernels kKernels = {dots, squares, inner_products, code_squares};
  return kKernels;
}

}  // namespace vorlane
