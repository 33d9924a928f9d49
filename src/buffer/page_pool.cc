#include "buffer/page_pool.h"

#include <array>

#include "base/storage_error.h"
#include "page/checked_decode.h"

namespace vorlane {

PagePtr PagePool::find_page(PageId id) {
  const std::lock_guard lock(mutex_);
  return cache_.get(id);
}

PagePtr PagePool::fetch_page(PageId id) {
  if (PagePtr page = find_page(id)) return page;
  PagePtr page = load_page(id);
  const std::lock_guard lock(mutex_);
  cache_.insert(id, page);
  return page;
}

void PagePool::find_leaves(std::span<const PageId> ids, std::vector<PagePtr>& leaves) {
  const std::lock_guard lock(mutex_);
  for (const PageId id : ids) {
    PagePtr page = cache_.get(id);
    if (!page || page->page_type() != PageType::Leaf) return;
    leaves.push_back(std::move(page));
  }
}

PagePtr PagePool::load_page(PageId id) const {
  PagePtr page = open_page(id);
  checked_decode(*page, id);
  return page;
}

PagePtr PagePool::open_page(PageId id) const {
  std::array<char, kSealedPageSize> sealed;
  io_.read_at(page_offset(id), sealed);
  PagePtr page = Page::make_raw();
  cipher_.decrypt_page(id, sealed, page_make_mut(page).body());
  if (!page->checksum_ok()) throw StorageError(StorageError::ChecksumMismatch, id);
  return page;
}

void PagePool::replace(std::span<const PageId> freed, std::span<const PagePtr> written) {
  const std::lock_guard lock(mutex_);
  for (const PageId id : freed) cache_.remove(id);
  for (const PagePtr& page : written) {
    cache_.remove(page->page_id());
    cache_.insert(page->page_id(), page);
  }
}

}  // namespace vorlane
