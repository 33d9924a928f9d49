#include "buffer/page_pool.h"

#include <algorithm>
#include <array>
#include <new>
#include <utility>

#include "base/storage_error.h"
#include "page/checked_decode.h"

namespace vorlane {
namespace {

constexpr size_t kMostParts = 16;
constexpr size_t kSmallestPart = 1024;  // pages

}  // namespace

PagePool::PagePool(PageIo& io, const PageCipher& cipher, size_t cache_size) : io_(io), cipher_(cipher) {
  const size_t parts = std::clamp<size_t>(cache_size / kSmallestPart, 1, kMostParts);
  for (size_t i = 0; i < parts; ++i) parts_.emplace_back(0);
  resize(cache_size);
}

void PagePool::resize(size_t cache_size) noexcept {
  cache_size = std::min<size_t>(cache_size, kNoPage);  // no database has more
  for (size_t i = 0; i < parts_.size(); ++i) {
    SieveCache cache((cache_size + i) / parts_.size());
    const std::lock_guard lock(parts_[i].mutex);
    std::swap(parts_[i].cache, cache);  // the old pages are freed when the lock is given up
  }
}

PagePtr PagePool::find_page(PageId id) {
  fork_guard_.check();
  Part& part = part_of(id);
  const std::lock_guard lock(part.mutex);
  return part.cache.get(id);
}

PagePtr PagePool::fetch_page(PageId id) {
  if (PagePtr page = find_page(id)) return page;
  PagePtr page = load_page(id);
  Part& part = part_of(id);
  const std::lock_guard lock(part.mutex);
  part.cache.insert(id, page);
  return page;
}

void PagePool::find_leaves(std::span<const PageId> ids, std::vector<PagePtr>& leaves) {
  fork_guard_.check();
  for (size_t i = 0; i < ids.size();) {
    Part& part = part_of(ids[i]);
    const std::lock_guard lock(part.mutex);
    for (; i < ids.size() && &part_of(ids[i]) == &part; ++i) {
      PagePtr page = part.cache.get(ids[i]);
      if (!page || page->page_type() != PageType::Leaf) return;
      leaves.push_back(std::move(page));
    }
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

void PagePool::forget(std::span<const PageId> ids) noexcept {
  for (const PageId id : ids) {
    Part& part = part_of(id);
    const std::lock_guard lock(part.mutex);
    part.cache.remove(id);
  }
}

void PagePool::keep(std::span<const PagePtr> pages) noexcept {
  for (const PagePtr& page : pages) {
    const PageId id = page->page_id();
    Part& part = part_of(id);
    const std::lock_guard lock(part.mutex);
    part.cache.remove(id);
    try {
      part.cache.insert(id, page);
    } catch (const std::bad_alloc&) {
    }
  }
}

}  // namespace vorlane
