#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

namespace vorlane {

// SplitMix64: a number that looks unrelated to its neighbours'.
constexpr uint64_t split_mix(uint64_t value) noexcept {
  value += 0x9E3779B97F4A7C15;
  value = (value ^ value >> 30) * 0xBF58476D1CE4E5B9;
  value = (value ^ value >> 27) * 0x94D049BB133111EB;
  return value ^ value >> 31;
}

// Random numbers that are the same on every machine and for ever, since stored indexes hold some: the key
// stream of ChaCha with 12 rounds. Nothing secret comes from here.
class SeededRandom {
 public:
  explicit SeededRandom(uint64_t seed) noexcept;
  explicit SeededRandom(std::string_view key) noexcept;  // of 32 bytes

  uint32_t next32() noexcept {
    if (used_ == block_.size()) refill();
    return block_[used_++];
  }
  uint64_t next64() noexcept {
    const uint64_t low = next32();
    return uint64_t{next32()} << 32 | low;
  }

  // Each number below the limit, which is not 0, is equally likely.
  uint32_t below32(uint32_t limit) noexcept;
  uint64_t below64(uint64_t limit) noexcept;

  // Fills the list with the numbers from `first` on, in random order.
  void deal(std::span<uint32_t> list, uint32_t first) noexcept;

 private:
  using Block = std::array<uint32_t, 16>;

  void refill() noexcept;

  Block state_ = {0x61707865, 0x3320646E, 0x79622D32, 0x6B206574};  // then the key, then the block's number
  Block block_;
  size_t used_ = block_.size();
};

}  // namespace vorlane
