#pragma once

#include <cstdint>
#include <string_view>

#include "base/byte_order.h"

namespace vorlane {

// A key that is looked for among others. Keys sort bytewise, a prefix before what it begins. The first eight
// bytes are at hand as a number, which settles most comparisons.
class SearchKey {
 public:
  explicit SearchKey(std::string_view key) noexcept : key_(key), head_(head_of(key)) {}

  // Below 0, 0 or above 0: as the key sorts before, with or after `other`.
  int compare(std::string_view other) const noexcept {
    if (const uint64_t head = head_of(other); head_ != head) return head_ < head ? -1 : 1;
    if (key_.size() > kHead && other.size() > kHead) return key_.substr(kHead).compare(other.substr(kHead));
    return (key_.size() > other.size()) - (key_.size() < other.size());
  }

 private:
  static constexpr size_t kHead = 8;

  // Zeros follow a short key. Its bytes are read in pieces that may overlap.
  static uint64_t head_of(std::string_view key) noexcept {
    const size_t size = key.size();
    if (size >= kHead) return load_be<uint64_t>(key.data());
    const auto four_at = [&](size_t i) { return uint64_t{load_be<uint32_t>(&key[i])} << (32 - 8 * i); };
    if (size >= 4) return four_at(0) | four_at(size - 4);
    const auto one_at = [&](size_t i) { return uint64_t{static_cast<uint8_t>(key[i])} << (56 - 8 * i); };
    return size > 0 ? one_at(0) | one_at(size / 2) | one_at(size - 1) : 0;
  }

  std::string_view key_;
  uint64_t head_;
};

}  // namespace vorlane
