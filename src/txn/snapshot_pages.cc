#include "txn/snapshot_pages.h"

#include <utility>

#include "base/storage_error.h"

namespace vorlane {

PagePtr SnapshotPages::fetch_page(PageId id) const {
  check_bound(id);
  return checked(pool_.fetch_page(id), id);
}

PagePtr SnapshotPages::fetch_once(PageId id) const {
  check_bound(id);
  PagePtr cached = pool_.find_page(id);
  return checked(cached ? std::move(cached) : pool_.load_page(id), id);
}

PagePtr SnapshotPages::load_page(PageId id) const {
  check_bound(id);
  return checked(pool_.load_page(id), id);
}

PagePtr SnapshotPages::open_page(PageId id) {
  if (last_opened_ && last_opened_->page_id() == id) return last_opened_;
  check_bound(id);
  return last_opened_ = checked(pool_.open_page(id), id);
}

void SnapshotPages::scan_committed(std::span<const PageId> ids, std::vector<PagePtr>& pages) const {
  const auto end =
      std::find_if(ids.begin(), ids.end(), [this](PageId id) { return id >= slot_.high_water_mark; });
  const size_t before = pages.size();
  pool_.find_leaves({ids.begin(), end}, pages);
  for (size_t i = before; i < pages.size(); ++i) pages[i] = checked(std::move(pages[i]), ids[i - before]);
  if (pages.size() == before) pages.push_back(fetch_page(ids.front()));
}

void SnapshotPages::check_bound(PageId id) const {
  if (id >= slot_.high_water_mark) throw StorageError(StorageError::PageOutOfBounds, id);
}

PagePtr SnapshotPages::checked(PagePtr page, PageId id) const {
  if (page->page_id() != id || page->txn_id() > slot_.txn_id)
    throw StorageError(StorageError::DatabaseCorrupted);
  return page;
}

}  // namespace vorlane
