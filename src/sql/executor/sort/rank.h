#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <string_view>

#include "base/text_rank.h"

namespace vorlane {

// A rank is a number that sorts as a value does among those of its type.

inline uint64_t rank_of(int64_t number) noexcept {
  return static_cast<uint64_t>(number) ^ uint64_t { 1 } << 63;
}

inline uint64_t rank_of(double real) noexcept {
  if (std::isnan(real)) return std::signbit(real) ? 0 : UINT64_MAX;
  const auto bits = std::bit_cast<int64_t>(real + 0.0);  // the sum has only one zero
  return bits < 0 ? ~static_cast<uint64_t>(bits) : rank_of(bits);
}

// Of the first seven bytes and of whether more follow: only then can texts of the same rank differ.
inline constexpr uint64_t kMoreFollows = 8;  // the bit that says so
inline uint64_t rank_of(std::string_view text) noexcept {
  return (text_rank(text) & ~uint64_t{0xff}) | std::min<uint64_t>(text.size(), kMoreFollows);
}

}  // namespace vorlane
