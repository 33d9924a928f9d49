#include "txn/spilled_pages.h"

#include <exception>
#include <vector>

#include "base/storage_error.h"
#include "txn/commit/commit.h"
#include "txn/commit/commit_io.h"

namespace vorlane {

SpilledPages::~SpilledPages() { abandon(pages_.allocator().allocated()); }

void SpilledPages::spill() {
  const std::vector<PageId> written = pages_.written_since(start_.txn_id);
  if (!ids_) ids_.emplace();
  for (const PageId id : written) ids_->insert(id);
  write_ahead(manager_, start_, pages_.map(), written);
  pages_.map().clear();
}

PagePtr SpilledPages::load(PageId id) const {
  if (!ids_ || !ids_->contains(id)) return {};
  PagePtr page = manager_.pages().load_page(id);
  // An earlier version has a good seal too. It would get new hashes above it, and pass every later check.
  if (page->txn_id() < start_.txn_id || page->merkle_hash() != start_.lock.page_digest(id))
    throw StorageError(StorageError::DatabaseCorrupted);
  return page;
}

void SpilledPages::load_all(PageMap& pages) const {
  if (!ids_) return;
  PageIdSet freed;
  for (const PageId id : pages_.allocator().freed()) freed.insert(id);
  for (const PageId id : pages_.allocator().allocated()) {
    if (freed.contains(id) || pages.contains(id)) continue;
    if (PagePtr page = load(id)) pages.emplace(id, std::move(page));
  }
}

void SpilledPages::abandon(std::span<const PageId> ids) noexcept {
  if (!ids_) return;
  for (const PageId id : ids) {
    if (!ids_->erase(id) || !manager_.options().secure_delete) continue;
    try {
      check_undisturbed(manager_, *start_.lock, start_.base);
      wipe_pages(manager_.io(), start_.lock->file_size, {&id, 1});
    } catch (const std::exception&) {
      // What stays is what a commit leaves that fails.
    }
  }
}

}  // namespace vorlane
