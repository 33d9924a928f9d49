#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "base/ids.h"
#include "buffer/page_pool.h"
#include "page/page.h"
#include "txn/commit/commit_slot.h"

namespace vorlane {

// The pages of one committed state. What is no part of it is refused: a file that was tampered with may lead
// there.
class SnapshotPages {
 public:
  SnapshotPages(PagePool& pool, const CommitSlot& slot) noexcept : pool_(pool), slot_(slot) {}

  // Through the cache.
  PagePtr fetch_page(PageId id) const;
  // From the cache or past it.
  PagePtr fetch_once(PageId id) const;

  // Past the cache, for pages that are wanted once.
  PagePtr load_page(PageId id) const;
  // The same for a page of a long value. Whoever has read the beginning may come back for the rest, so the
  // last page is kept. For one thread only.
  PagePtr open_page(PageId id);

  // What Txn::scan_pages asks for, where `find_own(id)` points to the page that a transaction has under this
  // number, or is null.
  template <class FindOwn>
  void scan_pages(std::span<const PageId> ids, const FindOwn& find_own, std::vector<PagePtr>& pages) const {
    if (const PagePtr* own = find_own(ids.front())) {
      pages.push_back(*own);
      return;
    }
    const auto end = std::find_if(ids.begin(), ids.end(), [&](PageId id) { return find_own(id) != nullptr; });
    scan_committed({ids.begin(), end}, pages);
  }

 private:
  void scan_committed(std::span<const PageId> ids, std::vector<PagePtr>& pages) const;
  void check_bound(PageId id) const;
  PagePtr checked(PagePtr page, PageId id) const;

  PagePool& pool_;
  const CommitSlot& slot_;
  PagePtr last_opened_;
};

}  // namespace vorlane
