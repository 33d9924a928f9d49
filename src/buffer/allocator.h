#pragma once

#include <vector>

#include "base/ids.h"
#include "buffer/free_list.h"

namespace vorlane {

// Hands out page ids to one write transaction, those of free pages first, and keeps account for its commit.
class PageAllocator {
 public:
  // What a savepoint remembers.
  struct Mark {
    FreeList returned;
    FreeList recycled;
    PageId next_page_id;
    size_t allocated;
    size_t freed;
  };

  // `next_page_id` is the first id that no page ever had.
  PageAllocator(FreeList recycled, PageId next_page_id)
      : recycled_(std::move(recycled)), next_page_id_(next_page_id) {}

  PageId allocate();
  // For overflow pages: page 0 would end their chain.
  PageId allocate_nonzero();
  // The transaction has no more use for a page. Others may, so it does not come back at once.
  void free(PageId id) { freed_.push_back(id); }
  // Takes an id back that came from here, and of which nobody else knows: it is the next to be handed out.
  void take_back(PageId id) { returned_.push_one(id); }

  Mark mark() const { return {returned_, recycled_, next_page_id_, allocated_.size(), freed_.size()}; }
  // Undoes all that happened since. Returns the ids that were handed out in that time.
  std::vector<PageId> roll_back(const Mark& mark);
  // Takes the ids back that were freed since: they count as in use until the caller frees them anew.
  std::vector<PageId> take_freed_since(const Mark& mark);

  // Frees the ids that came back and stay unused, for the commit.
  void free_returned();

  // An id that came back may have been handed out several times.
  const std::vector<PageId>& allocated() const noexcept { return allocated_; }
  const std::vector<PageId>& freed() const noexcept { return freed_; }
  PageId high_water_mark() const noexcept { return next_page_id_; }
  FreeList& recycled() noexcept { return recycled_; }

 private:
  PageId take_new_id();
  PageId hand_out(PageId id);

  FreeList returned_;
  FreeList recycled_;  // free since earlier transactions
  PageId next_page_id_;
  std::vector<PageId> allocated_;  // in the order in which they were handed out
  std::vector<PageId> freed_;
};

}  // namespace vorlane
