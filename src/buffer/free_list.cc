#include "buffer/free_list.h"

#include <algorithm>
#include <atomic>
#include <utility>

namespace vorlane {

// Lets go of a long list chunk by chunk, where members that end one another would need a deep stack.
FreeList::Chunk::~Chunk() {
  while (rest != nullptr && rest.use_count() == 1) {
    std::atomic_thread_fence(std::memory_order_acquire);  // meets the release of the holder before
    rest = std::move(rest->rest);
  }
}

PageId FreeList::take() {
  const PageId id = chunk_->ids[--left_];
  --size_;
  if (left_ == 0) {
    left_ = chunk_->rest_left;
    chunk_ = std::shared_ptr(chunk_->rest);
  }
  return id;
}

std::optional<PageId> FreeList::pop() {
  if (std::exchange(zero_first_, false)) {
    --size_;
    return 0;
  }
  if (left_ == 0) return std::nullopt;
  return take();
}

std::optional<PageId> FreeList::peek() const {
  if (zero_first_) return 0;
  if (left_ == 0) return std::nullopt;
  return chunk_->ids[left_ - 1];
}

std::optional<PageId> FreeList::pop_nonzero() {
  while (left_ > 0) {
    const PageId id = take();
    if (id != 0) return id;
    zero_first_ = true;
    ++size_;
  }
  return std::nullopt;
}

void FreeList::push_chunk(std::vector<PageId> ids) {
  if (ids.empty()) return;
  if (std::exchange(zero_first_, false)) {
    --size_;
    push_one(0);
  }
  std::reverse(ids.begin(), ids.end());
  auto chunk = std::make_shared<Chunk>();
  chunk->ids = std::move(ids);
  chunk->rest = std::move(chunk_);
  chunk->rest_left = left_;
  chunk_ = std::move(chunk);
  left_ = chunk_->ids.size();
  size_ += left_;
}

}  // namespace vorlane
