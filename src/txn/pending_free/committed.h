#pragma once

#include <cstddef>
#include <functional>
#include <vector>

#include "base/ids.h"
#include "buffer/free_list.h"
#include "txn/commit/commit_slot.h"
#include "txn/pending_free/chain_page.h"

namespace vorlane {

// The free pages of the last commit, kept in memory so that the next one need not read their chain.
//
// The life of a page:
//
//   in use     a tree of the last commit reaches it, or it is part of the chain;
//   waiting    a commit freed it. The chain lists it, but older snapshots still reach it: those of readers,
//              and the one to which a crash may lead back;
//   released   a later commit found that nobody reaches it. Now the allocator's list has it, too;
//   in use     a transaction took it from there, and its commit takes it off the chain.
//
// What holds after every commit:
//
//   1. A page below the high-water mark is either reached by a tree, or part of the chain, or listed in the
//      chain once.
//   2. Whatever is on the allocator's list is listed in the chain, and neither of the last two commits nor
//      any pinned snapshot reaches it.
//   3. The allocator's list has the order of the chain. A page of the chain never changes: it is replaced,
//      and so is every page before it. But since transactions take their pages from the front, only the
//      first ones are.
//
// The third makes the cost of a commit independent of the length of the chain.
class CommittedPendingFree {
 public:
  // Reads the chain of a commit. Nothing is released yet: the allocator's list must be empty or that of
  // list_reusable().
  static CommittedPendingFree load(const CommitSlot& slot, const std::function<PagePtr(PageId)>& page);

  // Whether these are the free pages of that commit.
  bool describes(const CommitSlot& slot) const noexcept;

  // After load(): what the next transaction may use already, in the order of the chain. Without it a database
  // that is opened for one commit each time would grow each time.
  FreeList list_reusable(TxnId oldest_reader) const;

 private:
  friend class PendingFreeUpdate;

  struct ChainPage {
    PageId id;
    std::vector<FreePage> entries;
    TxnId unlisted_until =
        0;              // the latest commit that freed an entry which the allocator's list lacks; 0: none
    size_t listed = 0;  // how many ids the allocator's list has from this page and those behind it
  };

  PageId head() const noexcept { return chain_.empty() ? kNoPage : chain_.back().id; }

  TxnId txn_id_ = 0;
  PageId high_water_mark_ = 0;
  std::vector<ChainPage> chain_;  // the head is the last, where pages come and go
  size_t first_unlisted_ = 0;     // the pages of chain_ before this one are on the allocator's list in full
};

}  // namespace vorlane
