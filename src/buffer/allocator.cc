#include "buffer/allocator.h"

#include "base/error.h"
#include "base/storage_error.h"

namespace vorlane {

PageId PageAllocator::take_new_id() {
  if (next_page_id_ == kNoPage) throw StorageError(StorageError::PageIdExhausted);
  return next_page_id_++;
}

PageId PageAllocator::hand_out(PageId id) {
  allocated_.push_back(id);
  return id;
}

PageId PageAllocator::allocate() {
  std::optional<PageId> id = returned_.pop();
  if (!id) id = recycled_.pop();
  return hand_out(id ? *id : take_new_id());
}

PageId PageAllocator::allocate_nonzero() {
  if (const std::optional<PageId> id = returned_.pop_nonzero()) return hand_out(*id);
  if (next_page_id_ == 0) recycled_.push_one(next_page_id_++);
  const std::optional<PageId> id = recycled_.pop_nonzero();
  return hand_out(id ? *id : take_new_id());
}

std::vector<PageId> PageAllocator::roll_back(const Mark& mark) {
  VORLANE_CHECK(mark.allocated <= allocated_.size() && mark.freed <= freed_.size(),
                "a savepoint was used after an earlier one was rolled back");
  std::vector<PageId> undone(allocated_.begin() + mark.allocated, allocated_.end());
  allocated_.resize(mark.allocated);
  freed_.resize(mark.freed);
  returned_ = mark.returned;
  recycled_ = mark.recycled;
  next_page_id_ = mark.next_page_id;
  return undone;
}

std::vector<PageId> PageAllocator::take_freed_since(const Mark& mark) {
  VORLANE_CHECK(mark.freed <= freed_.size(), "a savepoint was released after an earlier one");
  std::vector<PageId> freed(freed_.begin() + mark.freed, freed_.end());
  freed_.resize(mark.freed);
  return freed;
}

void PageAllocator::free_returned() {
  while (const std::optional<PageId> id = returned_.pop()) freed_.push_back(*id);
}

}  // namespace vorlane
