#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "base/secret.h"

namespace vorlane {

// What an index is made of: rows in any order. Ascending ids without attributes cost no copy.
struct AnnRows {
  AnnRows(uint16_t dim, size_t attribute_count) : dim(dim), attributes(attribute_count) {}

  void reserve(size_t count);

  // Fails with `AnnBuildError` when the vector or the list of codes has another length than all the others.
  void add(int64_t id, std::span<const float> vector, std::span<const uint32_t> codes = {});

  uint16_t dim;
  std::vector<int64_t> ids;
  SecretVector<float> vectors;                    // `dim` values for each id
  std::vector<std::vector<uint32_t>> attributes;  // for each filter column, a code for each id
};

}  // namespace vorlane
