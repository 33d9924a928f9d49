#pragma once

#include <tsl/robin_map.h>

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/hash.h"
#include "base/ids.h"
#include "page/page.h"

namespace vorlane {

// Keeps up to `capacity` pages that were asked for lately. A hit only marks its page, so it is cheap; a hand
// that goes round the slots takes the marks away and puts out the first page without one (the SIEVE
// algorithm). It has no lock: the owner lets one thread in at a time.
class SieveCache {
 public:
  explicit SieveCache(size_t capacity);
  ~SieveCache();

  // Null when the page is not here.
  PagePtr get(PageId id) noexcept;

  // Keeps the page that is here already, when there is one.
  void insert(PageId id, PagePtr page);
  void remove(PageId id) noexcept;

  size_t size() const noexcept { return places_.size(); }
  // Puts out a page, of which there is one.
  void evict() noexcept;

 private:
  struct Slot {
    PageId id = kNoPage;
    bool visited = false;
    PagePtr page;  // null: the slot is free
  };

  void add_slots();
  void free_slot(uint32_t slot) noexcept;

  size_t capacity_;
  std::vector<Slot> slots_;           // as many as were needed so far
  std::vector<uint32_t> free_slots_;  // the next to be filled is the last
  tsl::robin_map<PageId, uint32_t, NumberHash> places_;
  uint32_t hand_ = 0;
};

}  // namespace vorlane
