#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <vector>

#include "base/ids.h"

namespace vorlane {

// The ids of free pages, handed out from the front. It is a value whose copies share what they hold: to copy
// it costs the same however long it is.
class FreeList {
 public:
  FreeList() = default;
  explicit FreeList(std::vector<PageId> ids) { push_chunk(std::move(ids)); }

  std::optional<PageId> pop();
  std::optional<PageId> peek() const;

  // For pages that must not have the id 0, which stays in the list.
  std::optional<PageId> pop_nonzero();

  // Puts ids in front of the list, to be handed out in their order.
  void push_chunk(std::vector<PageId> ids);
  void push_one(PageId id) { push_chunk({id}); }

  size_t size() const noexcept { return size_; }

 private:
  // Shared by all copies that still have ids of it, and never changed.
  struct Chunk {
    ~Chunk();

    std::vector<PageId> ids;      // the one to hand out first is the last
    std::shared_ptr<Chunk> rest;  // of the list when this chunk came in front of it
    size_t rest_left = 0;
  };

  PageId take();

  std::shared_ptr<Chunk> chunk_;
  size_t left_ = 0;          // ids of chunk_ that are not taken; 0 only when there is no chunk
  bool zero_first_ = false;  // pop_nonzero came across the id 0: it comes before the chunk
  size_t size_ = 0;
};

}  // namespace vorlane
