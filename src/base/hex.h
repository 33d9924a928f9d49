#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace vorlane {

// Two lower-case digits for each byte.
inline std::string to_hex(std::string_view bytes) {
  constexpr std::string_view kDigits = "0123456789abcdef";
  std::string digits;
  digits.reserve(2 * bytes.size());
  for (const char byte : bytes) {
    digits += kDigits[static_cast<uint8_t>(byte) >> 4];
    digits += kDigits[byte & 0x0F];
  }
  return digits;
}

}  // namespace vorlane
