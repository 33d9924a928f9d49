#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace vorlane {

// Unpredictable bytes from the operating system's pool. A forked child draws others than its parent.
void fill_random(std::span<uint8_t> bytes);

template <size_t N>
std::array<uint8_t, N> random_bytes() {
  std::array<uint8_t, N> bytes;
  fill_random(bytes);
  return bytes;
}

}  // namespace vorlane
