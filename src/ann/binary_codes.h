#pragma once

#include <cstddef>
#include <cstdint>

#include "base/secret.h"

namespace vorlane {

// Vectors in one bit for each element: the signs that they have after a fixed rotation. The rotation is
// stored with every index; codes are only made in ann/linked/.
struct BinaryCodes {
  // The rotation for this dimension, without points.
  static BinaryCodes empty(size_t dim);

  // Fails with `FennoxError` unless what was stored fits together.
  void validate() const;

  size_t point_count() const noexcept { return words.size() / code_words; }

  bool operator==(const BinaryCodes&) const = default;

  SecretVector<uint64_t> words;  // `code_words` for each point, the lowest bit first
  SecretVector<float> signs;     // 1 or -1 for each dimension, applied before
  uint64_t block_size = 0;       // the Walsh-Hadamard transform of blocks of this length
  uint64_t code_words = 0;
};

}  // namespace vorlane
