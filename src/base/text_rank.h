#pragma once

#include <cstdint>
#include <string_view>

#include "base/byte_order.h"

namespace vorlane {

// The first eight bytes as a number that orders as they do. Where two ranks differ, the texts are in that
// order; where they are equal, the texts themselves must tell.
inline uint64_t text_rank(std::string_view text) noexcept {
  const char* data = text.data();
  const size_t size = text.size();
  const auto place = [&](size_t i) {
    return static_cast<uint64_t>(static_cast<uint8_t>(data[i])) << (56 - 8 * i);
  };
  if (size >= 8) return load_be<uint64_t>(data);
  // The halves of a shorter text overlap, in equal bytes.
  if (size >= 4)
    return uint64_t{load_be<uint32_t>(data)} << 32 | uint64_t{load_be<uint32_t>(data + size - 4)}
                                                         << (64 - 8 * size);
  return size == 0 ? 0 : place(0) | place(size / 2) | place(size - 1);
}

}  // namespace vorlane
