#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "buffer/excerpt_cache.h"
#include "buffer/page_cache.h"
#include "crypto/page_cipher.h"
#include "io/page_io.h"
#include "page/page.h"

namespace vorlane {

// The committed pages of one database: the ones in the cache, and the road to all others. Any number of
// threads use it at once. The cache's lock is held for a few look-ups at a time, never while a page is read
// or decrypted.
//
// It knows nothing of snapshots: whether a page is the one they mean, they test themselves.
class PagePool {
 public:
  PagePool(PageIo& io, const PageCipher& cipher, size_t cache_size);

  // From the cache, else from the file, and then the cache has it.
  PagePtr fetch_page(PageId id);

  // From the cache only; null when it is not there.
  PagePtr find_page(PageId id);

  // Appends the pages of `ids` that are in the cache, up to the first that is missing or no leaf.
  void find_leaves(std::span<const PageId> ids, std::vector<PagePtr>& leaves);

  // From the file, past the cache: for pages that are wanted once.
  PagePtr load_page(PageId id) const;

  // As load_page, for those who need no more than the header or a piece of a value: the page is what was
  // written as this page, but its cells are not tested.
  PagePtr open_page(PageId id) const;

  // Appends the excerpts of the long values that begin on these pages, and where each ends. Where there is
  // none, it is empty.
  void copy_excerpts(std::span<const PageId> first_pages, std::string& excerpts, std::vector<size_t>& ends);
  // Keeps one as long as there is room and the page is what it is.
  void keep_excerpt(PageId first_page, std::string_view excerpt) noexcept;

  // Takes pages out of the cache.
  void forget(std::span<const PageId> ids) noexcept;

  // Puts pages into the cache, in the place of what was there under their numbers. What finds no memory is
  // read again when it is wanted.
  void keep(std::span<const PagePtr> pages) noexcept;

  // Empties the cache, which from now on keeps so many pages.
  void resize(size_t cache_size) noexcept;

 private:
  // A large cache has several parts, so that threads seldom wait for each other. Neighbouring pages, which a
  // scan wants together, lie in one part.
  struct Part {
    std::mutex mutex;
    PageCache cache{0};        // under mutex
    ExcerptCache excerpts{0};  // under mutex
  };

  Part& part_of(PageId id) noexcept { return parts_[id / kNeighbours % parts_.size()]; }

  static constexpr PageId kNeighbours = 32;

  const ForkGuard fork_guard_;  // a child might find a lock that nobody will ever release
  PageIo& io_;
  const PageCipher& cipher_;
  std::deque<Part> parts_;
};

}  // namespace vorlane
