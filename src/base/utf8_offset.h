#pragma once

#include <cstddef>
#include <string_view>

namespace vorlane {

// The bytes that the first `count` characters of a valid text take.
inline size_t byte_offset(std::string_view text, size_t count) noexcept {
  size_t offset = 0;
  for (; offset < text.size(); ++offset)
    if ((static_cast<unsigned char>(text[offset]) & 0xC0) != 0x80 && count-- == 0) break;
  return offset;
}

}  // namespace vorlane
