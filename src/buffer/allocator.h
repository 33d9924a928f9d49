#pragma once

#include <algorithm>
#include <vector>

#include "base/ids.h"
#include "buffer/free_list.h"

namespace vorlane {

// Hands out page ids to one write transaction, those of free pages first, and keeps account for its commit.
class PageAllocator {
 public:
  // What a savepoint remembers.
  struct Mark {
    FreeList recycled;
    FreeList own;
    PageId next_page_id;
    size_t allocated;
    size_t freed;
    size_t settled;
  };

  // `next_page_id` is the first id that no page ever had.
  PageAllocator(FreeList recycled, PageId next_page_id)
      : recycled_(std::move(recycled)), next_page_id_(next_page_id) {}

  PageId allocate();
  // For overflow pages: page 0 would end their chain.
  PageId allocate_nonzero();
  // The transaction has no more use for a page. Readers may, so it does not come back at once.
  void free(PageId id) { freed_.push_back(id); }

  Mark mark() const { return {recycled_, own_, next_page_id_, allocated_.size(), freed_.size(), settled_}; }
  // For a mark to which nobody will go back, nor to a later one; `before` is the last that stays, or null. Of
  // the ids that were freed since that, those that `is_own` accepts are handed out again before all others.
  // They came from here, and nobody reads what lies there.
  template <class IsOwn>
  void release(const Mark& mark, const Mark* before, const IsOwn& is_own) {
    const size_t first = before != nullptr ? std::max(before->freed, mark.settled) : mark.settled;
    const auto kept = std::partition(freed_.begin() + static_cast<ptrdiff_t>(first), freed_.end(),
                                     [&](PageId id) { return !is_own(id); });
    own_.push_chunk({kept, freed_.end()});
    freed_.erase(kept, freed_.end());
    settled_ = freed_.size();
  }
  // Ends that, for the commit: what is left of them counts as freed.
  void list_own_as_freed();

  // Undoes all that happened since. Returns the ids that were handed out in that time.
  std::vector<PageId> roll_back(const Mark& mark);

  const std::vector<PageId>& allocated() const noexcept { return allocated_; }
  const std::vector<PageId>& freed() const noexcept { return freed_; }
  PageId high_water_mark() const noexcept { return next_page_id_; }
  FreeList& recycled() noexcept { return recycled_; }

 private:
  PageId take_new_id();
  PageId hand_out(PageId id);

  FreeList recycled_;
  FreeList own_;  // the transaction has taken and freed them
  PageId next_page_id_;
  std::vector<PageId> allocated_;  // in the order in which they were handed out
  std::vector<PageId> freed_;
  size_t settled_ = 0;  // so many of them no release() since the last mark need look at again
};

}  // namespace vorlane
