#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "base/byte_order.h"

namespace vorlane {

// Four to eight bytes as a number that sorts as they do among as many others.
inline uint64_t rank_of_bytes(const char* bytes, size_t count) noexcept {
  return uint64_t{load_be<uint32_t>(bytes)} << 32 | load_be<uint32_t>(bytes + count - 4);
}

// As `a.compare(b)`, for inner loops over a few bytes, where the call of memcmp costs more than its work.
inline int compare_short(std::string_view a, std::string_view b) noexcept {
  const size_t common = std::min(a.size(), b.size());
  if (common >= 4 && common <= 8) {
    const uint64_t x = rank_of_bytes(a.data(), common), y = rank_of_bytes(b.data(), common);
    if (x != y) return x < y ? -1 : 1;
  } else {
    for (size_t i = 0; i < common; ++i)
      if (a[i] != b[i]) return static_cast<unsigned char>(a[i]) - static_cast<unsigned char>(b[i]);
  }
  return (a.size() > common) - (b.size() > common);
}

inline bool starts_with_short(std::string_view bytes, std::string_view prefix) noexcept {
  return bytes.size() >= prefix.size() && compare_short({bytes.data(), prefix.size()}, prefix) == 0;
}

}  // namespace vorlane
