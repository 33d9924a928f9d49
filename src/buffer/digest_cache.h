#pragma once

#include <cstdlib>
#include <memory>
#include <mutex>
#include <optional>

#include "base/ids.h"
#include "page/page.h"

namespace vorlane {

// The Merkle hashes of committed pages. A commit hashes each branch that it wrote over the hashes of all
// children, and most of those it never read. Every page has one place here; pages that share a place push
// each other out, which begins at 64 GiB. Places that nobody has used take no memory. Any thread may ask.
class DigestCache {
 public:
  std::optional<MerkleHash> find(PageId id);
  void put(PageId id, const MerkleHash& hash) noexcept;

  // Makes room for the pages below this one.
  void grow(PageId high_water_mark);

 private:
  // Made of zeros, which are no page.
  struct Entry {
    PageId id_and_one;
    MerkleHash hash;
  };
  struct Free {
    void operator()(Entry* entries) const noexcept { std::free(entries); }
  };
  using Entries = std::unique_ptr<Entry[], Free>;

  static Entries make_entries(size_t count);
  Entry& place_of(PageId id) noexcept { return entries_[id & (size_ - 1)]; }

  std::mutex mutex_;   // over everything below
  size_t size_ = 256;  // always a power of two
  Entries entries_ = make_entries(size_);
};

}  // namespace vorlane
