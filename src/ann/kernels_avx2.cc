#include "ann/kernels.h"

#if defined(__x86_64__)

#include <immintrin.h>

#include <algorithm>
#include <array>

#include "ann/kernel_tails.h"

#define VORLANE_AVX2 __attribute__((target("avx2,fma")))

namespace vorlane {
namespace {

// Each sum is a chain of additions that wait for each other, and its order is fixed. So the kernels keep the
// processor busy with several rows at a time, and meanwhile ask memory for as many more.
template <class T, size_t N>
struct RowGroup {
  // Where the list ends, its last row stands in.
  RowGroup(RowList<T> list, size_t first, size_t dim) noexcept
      : count(std::min(N, list.numbers.size() - first)) {
    const size_t last = list.numbers.size() - 1;
#pragma GCC unroll 8
    for (size_t r = 0; r < N; ++r) {
      rows[r] = list.matrix + list.numbers[std::min(first + r, last)] * dim;
      next[r] = list.matrix + list.numbers[std::min(first + N + r, last)] * dim;
    }
  }

  void prefetch(size_t i) const noexcept {
    if (i * sizeof(T) % 64 != 0) return;
#pragma GCC unroll 8
    for (size_t r = 0; r < N; ++r) __builtin_prefetch(next[r] + i);
  }

  size_t count;
  std::array<const T*, N> rows;
  std::array<const T*, N> next;
};

VORLANE_AVX2 void dots(std::span<const float> a, RowList<float> list, double* results) noexcept {
  for (size_t first = 0; first < list.numbers.size(); first += 4) {
    const RowGroup<float, 4> group(list, first, a.size());
    __m256d sums[4] = {};
    size_t i = 0;
    for (; i + 4 <= a.size(); i += 4) {
      group.prefetch(i);
      const __m256d x = _mm256_cvtps_pd(_mm_loadu_ps(&a[i]));
#pragma GCC unroll 4
      for (size_t r = 0; r < 4; ++r) sums[r] += x * _mm256_cvtps_pd(_mm_loadu_ps(group.rows[r] + i));
    }
#pragma GCC unroll 4
    for (size_t r = 0; r < 4; ++r) {
      const __m256d s = sums[r];
      if (r < group.count) *results++ = add_products((s[0] + s[2]) + (s[1] + s[3]), a, group.rows[r], i);
    }
  }
}

VORLANE_AVX2 void squares(std::span<const float> a, RowList<float> list, float* results) noexcept {
  for (size_t first = 0; first < list.numbers.size(); first += 4) {
    const RowGroup<float, 4> group(list, first, a.size());
    __m256 sums[4] = {};
    size_t i = 0;
    for (; i + 8 <= a.size(); i += 8) {
      group.prefetch(i);
      const __m256 x = _mm256_loadu_ps(&a[i]);
#pragma GCC unroll 4
      for (size_t r = 0; r < 4; ++r) {
        const __m256 difference = x - _mm256_loadu_ps(group.rows[r] + i);
        sums[r] = _mm256_fmadd_ps(difference, difference, sums[r]);
      }
    }
#pragma GCC unroll 4
    for (size_t r = 0; r < 4; ++r) {
      const __m128 c = _mm256_castps256_ps128(sums[r]) + _mm256_extractf128_ps(sums[r], 1);
      if (r < group.count) *results++ = add_squares((c[0] + c[1]) + (c[2] + c[3]), a, group.rows[r], i);
    }
  }
}

// Adds the products of elements i to i + 3 to the running sums of four rows, which have a lane each.
VORLANE_AVX2 inline __m256d add_columns(__m256d sums, const float* a, const float* const* rows, size_t i) {
  __m128 c0 = _mm_loadu_ps(rows[0] + i), c1 = _mm_loadu_ps(rows[1] + i);
  __m128 c2 = _mm_loadu_ps(rows[2] + i), c3 = _mm_loadu_ps(rows[3] + i);
  _MM_TRANSPOSE4_PS(c0, c1, c2, c3);
  const __m256d x = _mm256_cvtps_pd(_mm_loadu_ps(a + i));
  sums += _mm256_permute4x64_pd(x, 0x00) * _mm256_cvtps_pd(c0);
  sums += _mm256_permute4x64_pd(x, 0x55) * _mm256_cvtps_pd(c1);
  sums += _mm256_permute4x64_pd(x, 0xAA) * _mm256_cvtps_pd(c2);
  return sums + _mm256_permute4x64_pd(x, 0xFF) * _mm256_cvtps_pd(c3);
}

VORLANE_AVX2 void inner_products(std::span<const float> a, RowList<float> list, float* results) noexcept {
  for (size_t first = 0; first < list.numbers.size(); first += 8) {
    const RowGroup<float, 8> group(list, first, a.size());
    __m256d low = _mm256_set1_pd(-0.0), high = low;
    size_t i = 0;
    for (; i + 4 <= a.size(); i += 4) {
      group.prefetch(i);
      low = add_columns(low, a.data(), &group.rows[0], i);
      high = add_columns(high, a.data(), &group.rows[4], i);
    }
    double sums[8];
    _mm256_storeu_pd(sums, low);
    _mm256_storeu_pd(sums + 4, high);
    for (size_t r = 0; r < group.count; ++r)
      *results++ = -static_cast<float>(add_products(sums[r], a, group.rows[r], i));
  }
}

VORLANE_AVX2 void code_squares(std::span<const float> a, CodeScale scale, RowList<uint8_t> list,
                               float* results) noexcept {
  for (size_t first = 0; first < list.numbers.size(); first += 4) {
    const RowGroup<uint8_t, 4> group(list, first, a.size());
    __m256 sums[4] = {};
    size_t i = 0;
    for (; i + 8 <= a.size(); i += 8) {
      group.prefetch(i);
      const __m256 x = _mm256_loadu_ps(&a[i]);
      const __m256 mins = _mm256_loadu_ps(scale.mins + i), scales = _mm256_loadu_ps(scale.scales + i);
#pragma GCC unroll 4
      for (size_t r = 0; r < 4; ++r) {
        const __m256 codes = _mm256_cvtepi32_ps(_mm256_cvtepu8_epi32(_mm_loadu_si64(group.rows[r] + i)));
        const __m256 difference = x - _mm256_fmadd_ps(codes, scales, mins);
        sums[r] = _mm256_fmadd_ps(difference, difference, sums[r]);
      }
    }
#pragma GCC unroll 4
    for (size_t r = 0; r < 4; ++r) {
      const __m256 s = sums[r];
      const float sum = s[0] + s[1] + s[2] + s[3] + s[4] + s[5] + s[6] + s[7];
      if (r < group.count) *results++ = add_squares(sum, a, scale, group.rows[r], i);
    }
  }
}

}  // namespace

const Kernels* avx2_kernels() noexcept {
  static constexpr Kernels kKernels = {dots, squares, inner_products, code_squares};
  return __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma") ? &kKernels : nullptr;
}

}  // namespace vorlane

#else

const vorlane::Kernels* vorlane::avx2_kernels() noexcept { return nullptr; }

#endif
