#pragma once

#include <cstdint>
#include <string_view>

namespace vorlane {

// Hashes for tables in memory. They are never stored: another release may compute others.

constexpr uint64_t mix_hash(uint64_t value) noexcept {
  value ^= value >> 32;
  value *= 0x9FB21C651E98DF25;
  value ^= value >> 29;
  value *= 0xD6E8FEB86659FD93;
  return value ^ value >> 32;
}

constexpr uint64_t combine_hash(uint64_t seed, uint64_t value) noexcept {
  return mix_hash(seed * 0x9E3779B97F4A7C15 + value);
}

uint64_t hash_bytes(std::string_view bytes) noexcept;

// For maps whose keys are numbers.
struct NumberHash {
  uint64_t operator()(uint64_t value) const noexcept { return mix_hash(value); }
};

// For maps whose keys are strings: a std::string_view finds them without a copy.
struct BytesHash {
  using is_transparent = void;
  uint64_t operator()(std::string_view bytes) const noexcept { return hash_bytes(bytes); }
};

}  // namespace vorlane
