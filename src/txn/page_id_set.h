#pragma once

#include <tsl/robin_map.h>

#include <cstdint>

#include "base/hash.h"
#include "base/ids.h"

namespace vorlane {

// The pages that a walk has met. Neighbours share a word, so that the set stays small for a large tree.
class PageIdSet {
 public:
  // False when it was there already.
  bool insert(PageId id) {
    uint64_t& word = words_[id / 64];
    const uint64_t bit = uint64_t{1} << (id % 64);
    const bool is_new = (word & bit) == 0;
    word |= bit;
    return is_new;
  }

  // False when it was not there.
  bool erase(PageId id) noexcept {
    if (!contains(id)) return false;
    words_.find(id / 64).value() &= ~(uint64_t{1} << (id % 64));
    return true;
  }

  bool contains(PageId id) const {
    const auto word = words_.find(id / 64);
    return word != words_.end() && (word->second >> (id % 64) & 1) != 0;
  }

 private:
  tsl::robin_map<uint32_t, uint64_t, NumberHash> words_;
};

}  // namespace vorlane
