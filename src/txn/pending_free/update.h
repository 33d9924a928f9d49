#pragma once

#include <tsl/robin_set.h>

#include <cstddef>
#include <limits>
#include <utility>
#include <vector>

#include "base/hash.h"
#include "base/ids.h"
#include "buffer/allocator.h"
#include "page/page.h"
#include "txn/pending_free/committed.h"

namespace vorlane {

// What one commit does to the free pages. It takes off their chain what the transaction got from the
// allocator, lists what the transaction freed, and leaves the allocator with the list for the next
// transaction.
class PendingFreeUpdate {
 public:
  static constexpr TxnId kNoReader = std::numeric_limits<TxnId>::max();

  // `committed` describes the commit on which transaction `txn` stands. What it says stays true until
  // apply(), so a commit may fail at any point before.
  PendingFreeUpdate(CommittedPendingFree& committed, PageAllocator& allocator, TxnId txn,
                    TxnId oldest_reader);

  // The chain of the new commit: its first page, and the new ones among its pages, for the commit to write.
  PageId head() const noexcept { return tail_.empty() ? committed_.head() : tail_.back().id; }
  std::vector<PagePtr> take_new_pages() noexcept { return std::move(new_pages_); }

  // The pages that this commit found out of everybody's reach.
  const std::vector<PageId>& released() const noexcept { return released_; }

  // Makes `committed` describe the new commit.
  void apply() noexcept;

 private:
  using ChainPage = CommittedPendingFree::ChainPage;

  bool can_release(const FreePage& entry) const noexcept;

  // The chain is replaced from its head on.
  void replace_chain_page();
  void take_page_ids();
  void take_off(PageId id);
  void write_chain_pages();

  void renew_free_list();
  size_t find_first_to_list() const noexcept;
  size_t release_entries(ChainPage& page);

  CommittedPendingFree& committed_;
  PageAllocator& allocator_;
  const TxnId txn_;
  const TxnId oldest_reader_;

  tsl::robin_set<PageId, NumberHash> taken_;  // by the transaction, and not found in the chain so far

  // What the new pages of the chain will list beside the pages that the transaction freed.
  std::vector<FreePage> replaced_;  // the chain pages whose place they take
  std::vector<FreePage> free_;      // the entries of those: the ones that can be released...
  std::vector<FreePage> waiting_;   // ... and the others

  std::vector<PageId> new_ids_;  // of the new pages, the head first
  std::vector<PagePtr> new_pages_;

  size_t kept_;                  // so many pages at the end of the chain stay as committed_ has them
  std::vector<ChainPage> tail_;  // those that come before them, the head last
  std::vector<PageId> released_;
};

}  // namespace vorlane
