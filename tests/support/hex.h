#pragma once

#include <charconv>
#include <string>
#include <string_view>

#include "base/hex.h"

namespace vorlane {

// The reverse of to_hex(); blanks between bytes do not count.
inline std::string from_hex(std::string_view digits) {
  std::string bytes;
  for (size_t i = 0; i + 1 < digits.size(); i += 2) {
    if (digits[i] == ' ') ++i;
    uint8_t byte = 0;
    std::from_chars(digits.data() + i, digits.data() + i + 2, byte, 16);
    bytes.push_back(static_cast<char>(byte));
  }
  return bytes;
}

}  // namespace vorlane
