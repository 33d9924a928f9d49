#include "buffer/sieve_cache.h"

#include <algorithm>
#include <utility>

namespace vorlane {

SieveCache::SieveCache(size_t capacity) : capacity_(capacity) {}
SieveCache::~SieveCache() = default;

PagePtr SieveCache::get(PageId id) noexcept {
  const auto place = places_.find(id);
  if (place == places_.end()) return {};
  Slot& slot = slots_[place->second];
  slot.visited = true;
  return slot.page;
}

void SieveCache::insert(PageId id, PagePtr page) {
  if (capacity_ == 0 || places_.contains(id)) return;
  if (free_slots_.empty() && slots_.size() < capacity_) add_slots();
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

void SieveCache::add_slots() {
  const size_t old_size = slots_.size(), size = std::min(2 * old_size + 1, capacity_);
  free_slots_.reserve(size);
  slots_.resize(size);
  for (size_t slot = size; slot > old_size; --slot) free_slots_.push_back(static_cast<uint32_t>(slot - 1));
}

// The second round at the latest finds one without a mark.
void SieveCache::evict() noexcept {
  for (;;) {
    const uint32_t slot = hand_;
    hand_ = slot + 1 == slots_.size() ? 0 : slot + 1;
    if (!slots_[slot].page) continue;
    if (!slots_[slot].visited) return free_slot(slot);
    slots_[slot].visited = false;
  }
}

void SieveCache::free_slot(uint32_t slot) noexcept {
  places_.erase(slots_[slot].id);
  slots_[slot].page = {};
  free_slots_.push_back(slot);  // there is room for all slots
}

}  // namespace vorlane
