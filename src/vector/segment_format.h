#pragma once

#include <fmt/format.h>

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "vector/segment.h"

namespace vorlane::segment_format {

// What the encoder and the decoder of a segment's body agree on.

struct Section {
  uint8_t tag;
  const char* name;
};

// In their order.
inline constexpr Section kGraph = {1, "graph"};
inline constexpr Section kSq8 = {3, "sq8"};
inline constexpr Section kBinary = {4, "binary"};
inline constexpr Section kTree = {5, "tree"};
inline constexpr Section kIds = {6, "ids"};
inline constexpr Section kAttrs = {7, "attrs"};
inline constexpr Section kVectors = {8, "vectors"};

// So many bytes are copied or hashed between two looks at the flag.
inline constexpr size_t kStep = 65'536;

// The integer as which a value is stored.
template <class T>
using Stored = std::conditional_t<std::is_same_v<T, float>, uint32_t, T>;

inline SegmentError wrong_vector_length(size_t actual, size_t expected) {
  return SegmentError(fmt::format("rehydrated vectors length {} != n*dim {}", actual, expected));
}

inline SegmentError rejected(const Error& error) {
  return SegmentError(fmt::format("FENNOX rejected the decoded segment: {}", error.what()));
}

}  // namespace vorlane::segment_format
