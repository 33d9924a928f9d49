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

  // Past the cache, for pages that are wanted once. Their cells are tested by load_page only.
  PagePtr load_page(PageId id) const;
  PagePtr open_page(PageId id) const;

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
};

}  // namespace vorlane
