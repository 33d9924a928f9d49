#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

namespace vorlane {

// How the index came about that serves the searches in a column.
struct AnnCacheStatus {
  std::optional<std::array<uint8_t, 32>> segment_b3;  // of the segment that was loaded; nothing: it was built
  std::optional<std::string> refusal;                 // why it was built though there is a segment
  uint64_t generation = 0;                            // of the commit that was read
};

// Describes a segment that was stored.
struct AnnManifest {
  std::array<uint8_t, 32> segment_b3;           // the digest of its body
  std::array<uint8_t, 32> content_fingerprint;  // and of the rows that it was made of
  uint64_t n;                                   // how many of them have a vector
  uint32_t chunk_count;
  uint16_t dim;
  uint8_t metric_tag;
};

}  // namespace vorlane
