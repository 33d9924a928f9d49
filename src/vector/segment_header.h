#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "vector/dictionary.h"
#include "vector/segment.h"

namespace vorlane {

// Ties the body of a stored segment to its column and to one state of the table; see docs/file-format.md.
struct SegmentHeader {
  static constexpr uint16_t kVersion = 4;

  // Fails with `InvalidValue`.
  static SegmentHeader parse(std::string_view record);
  std::string encode() const;

  uint16_t version = kVersion;
  SegmentDigest config = {};
  uint16_t dim = 0;
  uint8_t metric = 0;
  uint64_t point_count = 0;
  int64_t max_row_id = 0;
  uint64_t root_page = 0;
  uint64_t root_txn = 0;
  uint32_t column = 0;
  std::vector<uint32_t> filters;
  std::vector<Dictionary> dictionaries;  // one for each
  SegmentDigest content = {};
  SegmentDigest body = {};
  uint32_t chunk_count = 0;
};

}  // namespace vorlane
