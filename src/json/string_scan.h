#pragma once

#include <array>
#include <bit>
#include <cstdint>

#include "base/byte_order.h"

namespace vorlane {

// The bytes that cannot stand for themselves between the quotes of a JSON string: quotes, backslashes and
// control characters.
inline constexpr std::array<bool, 256> kJsonSpecial = [] {
  std::array<bool, 256> special{};
  for (int byte = 0; byte < 0x20; ++byte) special[byte] = true;
  special['"'] = special['\\'] = true;
  return special;
}();

// The first special byte, or `end`. Marks in `high_bits` whether a byte up to there was not ASCII; it may
// also count one of the next seven bytes.
inline const char* find_json_special(const char* next, const char* end, uint64_t& high_bits) noexcept {
  constexpr uint64_t kOnes = 0x0101010101010101;
  constexpr uint64_t kHighs = 0x8080808080808080;
  // The high bit of each byte below `limit`; above the first such byte there may be false ones.
  const auto below = [](uint64_t word, uint64_t limit) { return (word - kOnes * limit) & ~word & kHighs; };
  while (end - next >= 8) {
    const auto word = load_le<uint64_t>(next);
    high_bits |= word & kHighs;
    const uint64_t special = below(word, 0x20) | below(word ^ kOnes * '"', 1) | below(word ^ kOnes * '\\', 1);
    if (special != 0) return next + std::countr_zero(special) / 8;
    next += 8;
  }
  for (; next != end; ++next) {
    const auto byte = static_cast<uint8_t>(*next);
    if (kJsonSpecial[byte]) break;
    high_bits |= byte & 0x80;
  }
  return next;
}

}  // namespace vorlane
