#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "base/cancel.h"
#include "base/ids.h"
#include "crypto/blake3.h"
#include "page/leaf_node.h"
#include "page/page.h"
#include "txn/commit/commit_slot.h"
#include "txn/write_pages.h"

namespace vorlane {

// The digest of a long value. The first page of its chain has it in the place of a Merkle hash, so that the
// hash of a leaf covers the value without reading it.
class OverflowDigest {
 public:
  explicit OverflowDigest(uint32_t length) noexcept;

  void add(std::string_view payload) noexcept { hash_.add(payload); }
  MerkleHash finish() const noexcept { return hash_.finish<sizeof(MerkleHash)>(); }

 private:
  Blake3 hash_;
};

// Adds to `value`, which may have its beginning, the rest of it. At the end its length, its number of pages
// and its digest must be right; the pages are authentic each for itself, so `is_enough`, if there is one, may
// end it sooner. The scheme is that of the commit which the pages belong to.
void read_overflow_chain(OverflowRef chain, MerkleScheme scheme, std::function<PagePtr(PageId)> load,
                         const CancelFlag* cancel, std::string& value,
                         const std::function<bool(std::string_view)>& is_enough = nullptr);

// Puts a value into a new chain.
OverflowRef write_overflow_chain(WritePages& pages, std::string_view value, const CancelFlag* cancel);

}  // namespace vorlane
