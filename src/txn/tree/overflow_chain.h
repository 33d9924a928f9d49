#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "base/cancel.h"
#include "base/eager.h"
#include "base/ids.h"
#include "crypto/blake3.h"
#include "page/leaf_node.h"
#include "page/overflow.h"
#include "page/page.h"
#include "txn/commit/commit_slot.h"
#include "txn/txn.h"
#include "txn/write_pages.h"

namespace vorlane {

// The digest of a long value. The first page of its chain has it in the place of a Merkle hash, so that the
// hash of a leaf covers the value without reading it.
class OverflowDigest {
 public:
  explicit OverflowDigest(uint32_t length) noexcept;

  void add(std::string_view payload) noexcept;
  MerkleHash finish() noexcept;

 private:
  void hash_waiting() noexcept;

  Blake3 hash_;
  // BLAKE3 takes a third of the time for so many bytes at once as for the pieces of pages. And whoever reads
  // only the beginning of a value has nothing hashed.
  std::array<char, 16 * 1024> waiting_;
  size_t waiting_size_ = 0;
};

// Values of so few pages, as mails and vectors, are read through the cache, and a page that has been found to
// belong to the right value is not tested again while it stays there. Photos would only put out the others.
inline bool stays_in_cache(OverflowRef chain) noexcept {
  constexpr size_t kMostPages = unless_eager(4, 1);
  return chain.length <= kMostPages * overflow::kCapacity;
}

// Makes `value`, which is empty or has its beginning, the value of a chain, or as much of it as is enough. A
// whole one has the right length, number of pages and digest; the pages of a beginning are authentic each for
// itself. The scheme is that of the commit which they belong to.
void read_overflow_chain(OverflowRef chain, MerkleScheme scheme, std::function<PagePtr(PageId)> load,
                         const WorkLimits& limits, std::string& value, const IsEnough& is_enough = nullptr);

// The pages at the end of a chain that a new value keeps.
struct ChainEnd {
  PageId page = 0;          // the first of them; 0: there are none
  size_t place = SIZE_MAX;  // in the value, where it begins
};

// A value that takes the place of an equally long one keeps the pages behind the last difference.
ChainEnd find_common_end(const WritePages& pages, OverflowRef chain, std::string_view value,
                         const CancelFlag* cancel);

// Puts a value into new pages, up to the end that it keeps.
OverflowRef write_overflow_chain(WritePages& pages, std::string_view value, ChainEnd end,
                                 const CancelFlag* cancel);

}  // namespace vorlane
