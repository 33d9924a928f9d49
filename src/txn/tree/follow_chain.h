#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <string_view>

#include "base/ids.h"
#include "page/leaf_node.h"
#include "page/overflow.h"
#include "page/page.h"
#include "txn/commit/commit_slot.h"
#include "txn/page_id_set.h"
#include "txn/tree/overflow_chain.h"

namespace vorlane {

// Goes along the chain of a long value and compares it with the reference to it. The policy gives the pages,
// gets the pieces of the value, and decides what comes of a fault: if it does not throw, the walk goes on.
//
//   PagePtr load(PageId id);  // null: the rest of the chain cannot be read, or is not wanted
//   void add(std::string_view piece);
//   void too_many_pages(size_t count, size_t most);
//   void page_too_long(PageId id, size_t length);
//   void wrong_length(uint64_t length);
//   void wrong_digest(const MerkleHash& stored, const MerkleHash& computed);
//
// The scheme is that of the commit which the pages belong to: without one, a missing digest is no fault.
// Gives the digest of the value, or zeros when not all of it could be read.
template <class Policy>
MerkleHash follow_overflow_chain(OverflowRef chain, MerkleScheme scheme, Policy& policy) {
  const size_t most_pages = std::max<size_t>(1, overflow::pages_for(chain.length));
  OverflowDigest digest(chain.length);
  MerkleHash stored{};
  size_t count = 0;
  uint64_t length = 0;
  bool readable = true;
  for (PageId id = chain.first_page; id != 0;) {
    const PagePtr page = policy.load(id);
    if (!page) return {};
    if (++count == 1) stored = page->merkle_hash();
    if (count == most_pages + 1) policy.too_many_pages(count, most_pages);
    const size_t piece_length = overflow::payload_length(*page);
    if (piece_length > overflow::kCapacity) {
      policy.page_too_long(id, piece_length);
      readable = false;
    }
    if (readable) {
      const std::string_view piece = overflow::payload(*page);
      digest.add(piece);
      length += piece_length;
      policy.add(piece);
    }
    id = page->right_child();
  }
  if (!readable) return {};

  if (length != chain.length) policy.wrong_length(length);
  const MerkleHash computed = digest.finish();
  const bool has_digest = stored != MerkleHash{} || scheme == MerkleScheme::Blake3;
  if (has_digest && stored != computed) policy.wrong_digest(stored, computed);
  return computed;
}

// The policy of those who cannot use half a value: the first fault ends the walk with `CorruptOverflowChain`
// or `InvalidPageType`. `load` gives the pages.
class StrictChain {
 public:
  StrictChain(OverflowRef chain, std::function<PagePtr(PageId)> load);

  PagePtr load(PageId id);
  void add(std::string_view) noexcept {}
  [[noreturn]] void too_many_pages(size_t count, size_t most) const;
  [[noreturn]] void page_too_long(PageId id, size_t length) const;
  [[noreturn]] void wrong_length(uint64_t length) const;
  [[noreturn]] void wrong_digest(const MerkleHash& stored, const MerkleHash& computed) const;

 private:
  const OverflowRef chain_;
  const std::function<PagePtr(PageId)> load_;
  PageIdSet met_;
};

}  // namespace vorlane
