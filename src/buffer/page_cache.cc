#include "buffer/page_cache.h"

#include <utility>

namespace vorlane {

void PageCache::insert(PageId id, PagePtr page) {
  if (capacity_ == 0 || get(id)) return;
  const bool is_piece = page->page_type() == PageType::Overflow;
  if (trees_.size() + pieces_.size() == capacity_) {
    const bool pieces_yield = pieces_.size() > 0 && pieces_.size() + is_piece > capacity_ / 4;
    (pieces_yield ? pieces_ : trees_).evict();
  }
  (is_piece ? pieces_ : trees_).insert(id, std::move(page));
}

}  // namespace vorlane
