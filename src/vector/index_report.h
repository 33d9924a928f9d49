#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

#include "ann/metric.h"

namespace vorlane {

// What callers are told of the vector index of a column or of a memory region.

// An index that has just been stored.
struct AnnManifest {
  std::array<uint8_t, 32> segment_b3;           // BLAKE3 of the stored bytes
  std::array<uint8_t, 32> content_fingerprint;  // of the rows that it was built from
  uint64_t n;                                   // how many vectors it has
  uint32_t chunk_count;
  uint16_t dim;
  Metric metric;  // its number is the `metric_tag`
};

// How an index came into memory.
struct AnnSource {
  std::optional<std::array<uint8_t, 32>> segment_b3 = {};  // loaded from this segment; nothing: built
  std::optional<std::string> refusal = {};                 // why it was built though there is a segment

  bool operator==(const AnnSource&) const = default;
};

}  // namespace vorlane
