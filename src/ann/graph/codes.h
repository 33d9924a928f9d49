#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "base/cancel.h"
#include "base/huge_pages.h"
#include "base/secret.h"

namespace vorlane {

// Vectors in one byte for each element, which is what walks through the graph compare: they wait for memory,
// and these are a quarter of it.
struct Sq8Codes {
  // Without points, and such that whole numbers from 0 to 255 are their own codes.
  static Sq8Codes empty(size_t dim);

  // All of `fit` and `append` at once.
  static Sq8Codes build(std::span<const float> vectors, size_t dim, const CancelFlag* cancel);

  // Whether all values are such whole numbers. Then nothing is fitted.
  static bool are_bytes(std::span<const float> vectors) noexcept;

  // Spreads the codes of the dimensions from `begin` to `end` over what these vectors have there, the
  // outermost hundredth aside.
  void fit(std::span<const float> vectors, size_t begin, size_t end, const CancelFlag* cancel);

  void append(std::span<const float> vectors, const CancelFlag* cancel);

  // Fails with `FennoxError` unless stored codes fit together and stand for values that an index can hold.
  void validate() const;

  size_t point_count() const noexcept { return codes.size() / dim; }

  // The squared Euclidean distances from a vector to what the codes of some points stand for.
  void measure(std::span<const float> vector, std::span<const uint32_t> points,
               float* distances) const noexcept;

  // The square of how far a vector is from what its own code stands for. Points that are nearer to it than
  // that may have the same code.
  double measure_error(std::span<const float> vector) const noexcept;

  bool operator==(const Sq8Codes&) const = default;

  uint64_t dim = 0;
  std::vector<uint8_t, AlignedAllocator<uint8_t>> codes;
  SecretVector<float> mins;
  SecretVector<float> scales;
};

}  // namespace vorlane
