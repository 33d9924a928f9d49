#include "buffer/sieve_cache.h"

#include <utility>

namespace vorlane {

SieveCache::SieveCache(size_t capacity) : slots_(capacity), free_slots_(capacity) {
  for (size_t i = 0; i < capacity; ++i) free_slots_[i] = static_cast<uint32_t>(capacity - 1 - i);
}

PagePtr SieveCache::get(PageId id) noexcept {
  const auto place = places_.find(id);
  if (place == places_.end()) return {};
  Slot& slot = slots_[place->second];
  slot.visited = true;
  return slot.page;
}

void SieveCache::insert(PageId id, PagePtr page) {
  if (slots_.empty() || places_.contains(id)) return;
  if (free_slots_.empty()) evict();
  const uint32_t slot = free_slots_.back();
  places_.emplace(id, slot);
  free_slots_.pop_back();
  slots_[slot] = {id, true, std::move(page)};
}

void SieveCache::remove(PageId id) noexcept {
  const auto place = places_.find(id);
  if (place != places_.end()) free_slot(place->second);
}

// All slots hold a page. The second round at the latest finds one without a mark.
void SieveCache::evict() noexcept {
  for (;;) {
    const uint32_t slot = hand_;
    hand_ = slot + 1 == slots_.size() ? 0 : slot + 1;
    if (!slots_[slot].visited) return free_slot(slot);
    slots_[slot].visited = false;
  }
}

void SieveCache::free_slot(uint32_t slot) noexcept {
  places_.erase(slots_[slot].id);
  slots_[slot].page = {};
  free_slots_.push_back(slot);  // it had this place when it was made
}

}  // namespace vorlane
