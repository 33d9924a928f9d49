#pragma once

#include <cstdint>
#include <string_view>

#include "base/byte_order.h"

namespace vorlane {

// The first eight bytes as a number that orders as they do. Where two ranks differ, the texts are in that
// order; where they are equal, the texts themselves must tell.
inline uint64_t text_rank(std::string_view text) noexcept {
  if (text.size() >= 8) return load_be<uint64_t>(text.data());
  uint64_t rank = 0;
  for (size_t i = 0; i < 8; ++i) rank = rank << 8 | (i < text.size() ? static_cast<uint8_t>(text[i]) : 0);
  return rank;
}

}  // namespace vorlane
