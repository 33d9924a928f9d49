#include "mem/region/region_cache.h"

#include <algorithm>
#include <utility>

namespace vorlane {
namespace {

// Handles may outlive the cache's one, but what was decrypted must not stay with them: no erasure would find
// it there.
Deferred with_decrypted_state(RegionHandle region) {
  std::shared_ptr<RegionAnnState> state = region->ann_slot.take();
  return std::make_shared<std::pair<RegionHandle, Deferred>>(std::move(region), std::move(state));
}

}  // namespace

RegionHandle RegionCache::find(const std::string& name) const {
  const std::lock_guard lock(mutex_);
  const auto found = regions_.find(name);
  return found == regions_.end() ? nullptr : found->second;
}

void RegionCache::add(RegionHandle region) {
  const std::lock_guard lock(mutex_);
  regions_.try_emplace(region->name, region);
}

Deferred RegionCache::remove(const Region& region) {
  return remove_if([&](const Region& attached) { return &attached == &region; });
}

Deferred RegionCache::region_changed(int64_t region_id) {
  return remove_if([&](const Region& attached) { return attached.id == region_id; });
}

template <class Predicate>
Deferred RegionCache::remove_if(Predicate is_meant) {
  std::unique_lock lock(mutex_);
  const auto found =
      std::ranges::find_if(regions_, [&](const auto& entry) { return is_meant(*entry.second); });
  if (found == regions_.end()) return nullptr;
  RegionHandle region = std::move(regions_.extract(found).mapped());
  lock.unlock();
  return with_decrypted_state(std::move(region));
}

void RegionCache::atoms_changed(std::span<const int64_t> atom_ids) {
  std::vector<RegionHandle> encrypted;
  {
    const std::lock_guard lock(mutex_);
    for (const auto& [name, region] : regions_)
      if (region->encrypted()) encrypted.push_back(region);
  }
  for (const RegionHandle& region : encrypted)
    if (const auto state = region->ann_slot.peek()) state->wipe(atom_ids);
}

}  // namespace vorlane
