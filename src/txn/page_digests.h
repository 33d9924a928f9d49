#pragma once

#include <cstddef>
#include <optional>
#include <vector>

#include "base/ids.h"
#include "page/page.h"

namespace vorlane {

// Remembers the hashes that lie in the pages of the file. The hash of a branch needs those of all its children:
// without this a commit would decrypt every sibling of the page it changed.
//
// It takes 32 bytes for each page of the file, up to 32 MiB; in larger files pages push each other out. It serves
// one thread.
class PageDigests {
 public:
  std::optional<MerkleHash> find(PageId id) const {
    const size_t place = id % kCapacity;
    if (place >= entries_.size() || entries_[place].id != id) return std::nullopt;
    return entries_[place].digest;
  }

  void set(PageId id, const MerkleHash& digest) {
    const size_t place = id % kCapacity;
    if (place >= entries_.size()) entries_.resize(place + 1);
    entries_[place] = {id, digest};
  }

 private:
  static constexpr size_t kCapacity = size_t{1} << 20;

  struct Entry {
    PageId id = kNoPage;
    MerkleHash digest;
  };

  std::vector<Entry> entries_;
};

}  // namespace vorlane
