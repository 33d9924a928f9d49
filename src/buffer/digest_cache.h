#pragma once

#include <mutex>
#include <optional>
#include <vector>

#include "base/ids.h"
#include "page/page.h"

namespace vorlane {

// The Merkle hashes of committed pages. A commit hashes each branch that it wrote over the hashes of all
// children, and most of those it never read. Every page has one place here; pages that share a place push
// each other out, which begins at 32 GiB. Any thread may ask.
class DigestCache {
 public:
  std::optional<MerkleHash> find(PageId id);
  void put(PageId id, const MerkleHash& hash) noexcept;

  // Makes room for the pages below this one.
  void grow(PageId high_water_mark);

 private:
  struct Entry {
    PageId id = kNoPage;
    MerkleHash hash{};
  };

  Entry& place_of(PageId id) noexcept { return entries_[id & (entries_.size() - 1)]; }

  std::mutex mutex_;                                      // over everything below
  std::vector<Entry> entries_ = std::vector<Entry>(256);  // always a power of two
};

}  // namespace vorlane
