#pragma once

#include <cstdint>
#include <string_view>

#include "base/byte_order.h"

namespace vorlane {

// A key that is looked for among others. Keys sort bytewise, a prefix before what it begins. The first eight
// bytes are at hand as a number, which settles most comparisons.
class SearchKey {
 public:
  explicit SearchKey(std::string_view key) noexcept
      : key_(key), head_(key.size() >= kHead ? load_be<uint64_t>(key.data()) : 0) {}

  // Below 0, 0 or above 0: as the key sorts before, with or after `other`.
  int compare(std::string_view other) const noexcept {
    if (key_.size() >= kHead && other.size() >= kHead) {
      const auto head = load_be<uint64_t>(other.data());
      if (head_ != head) return head_ < head ? -1 : 1;
    }
    return key_.compare(other);
  }

 private:
  static constexpr size_t kHead = 8;

  std::string_view key_;
  uint64_t head_;
};

}  // namespace vorlane
