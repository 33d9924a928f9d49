#pragma once

#include <span>

#include "ann/distance.h"

namespace vorlane {

// The inner loops of ann/distance.h for one kind of processor.
struct Kernels {
  void (*dot_products)(std::span<const float>, RowList<float>, double*) noexcept;
  void (*l2_squared)(std::span<const float>, RowList<float>, float*) noexcept;
  void (*inner_product_distances)(std::span<const float>, RowList<float>, float*) noexcept;
  void (*l2_squared_to_codes)(std::span<const float>, CodeScale, RowList<uint8_t>, float*) noexcept;
};

const Kernels& portable_kernels() noexcept;

// Null on a processor without AVX2 and FMA.
const Kernels* avx2_kernels() noexcept;

}  // namespace vorlane
