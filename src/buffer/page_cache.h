#pragma once

#include <cstddef>
#include <utility>

#include "buffer/sieve_cache.h"

namespace vorlane {

// The decrypted pages that were asked for lately: those of trees, and the pieces of long values. They share
// the room, but a scan of mails must not put out the trees, which everybody needs. So above a quarter of the
// room, pieces have only what the trees leave free. It has no lock, as its two parts.
class PageCache {
 public:
  explicit PageCache(size_t capacity) : capacity_(capacity), trees_(capacity), pieces_(capacity) {}

  // Null when the page is not here.
  PagePtr get(PageId id) noexcept {
    PagePtr page = trees_.get(id);
    return page ? std::move(page) : pieces_.get(id);
  }

  // Keeps the page that is here already, when there is one.
  void insert(PageId id, PagePtr page);

  void remove(PageId id) noexcept {
    trees_.remove(id);
    pieces_.remove(id);
  }

 private:
  size_t capacity_;
  SieveCache trees_, pieces_;
};

}  // namespace vorlane
