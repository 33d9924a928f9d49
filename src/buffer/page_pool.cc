#include "buffer/page_pool.h"

#include <algorithm>
#include <array>
#include <new>
#include <utility>

#include "base/eager.h"
#include "base/storage_error.h"
#include "page/checked_decode.h"

namespace vorlane {
namespace {

constexpr size_t kMostParts = 16;
constexpr size_t kSmallestPart = unless_eager(1024, 8);  // pages

// Beside so many pages the cache has memory for one page of excerpts.
constexpr size_t kPagesPerExcerptBlock = 8;

}  // namespace

PagePool::PagePool(PageIo& io, const PageCipher& cipher, size_t cache_size) : io_(io), cipher_(cipher) {
  const size_t parts = std::clamp<size_t>(cache_size / kSmallestPart, 1, kMostParts);
  for (size_t i = 0; i < parts; ++i) parts_.emplace_back();
  resize(cache_size);
}

void PagePool::resize(size_t cache_size) noexcept {
  cache_size = std::min<size_t>(cache_size, kNoPage);  // no database has more
  for (size_t i = 0; i < parts_.size(); ++i) {
    const size_t size = (cache_size + i) / parts_.size();
    PageCache cache(size);
    ExcerptCache excerpts(size / kPagesPerExcerptBlock);
    const std::lock_guard lock(parts_[i].mutex);
    std::swap(parts_[i].cache, cache);  // the old pages are freed when the lock is given up
    std::swap(parts_[i].excerpts, excerpts);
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

void PagePool::copy_excerpts(std::span<const PageId> first_pages, std::string& excerpts,
                             std::vector<size_t>& ends) {
  fork_guard_.check();
  for (size_t i = 0; i < first_pages.size();) {
    Part& part = part_of(first_pages[i]);
    const std::lock_guard lock(part.mutex);
    for (; i < first_pages.size() && &part_of(first_pages[i]) == &part; ++i) {
      excerpts.append(part.excerpts.find(first_pages[i]));
      ends.push_back(excerpts.size());
    }
  }
}

void PagePool::keep_excerpt(PageId first_page, std::string_view excerpt) noexcept {
  Part& part = part_of(first_page);
  const std::lock_guard lock(part.mutex);
  part.excerpts.put(first_page, excerpt);
}

void PagePool::forget(std::span<const PageId> ids) noexcept {
  for (const PageId id : ids) {
    Part& part = part_of(id);
    const std::lock_guard lock(part.mutex);
    part.cache.remove(id);
    part.excerpts.remove(id);
  }
}

void PagePool::keep(std::span<const PagePtr> pages) noexcept {
  for (const PagePtr& page : pages) {
    const PageId id = page->page_id();
    Part& part = part_of(id);
    const std::lock_guard lock(part.mutex);
    part.cache.remove(id);
    part.excerpts.remove(id);
    try {
      part.cache.insert(id, page);
    } catch (const std::bad_alloc&) {
    }
  }
}

}  // namespace vorlane
