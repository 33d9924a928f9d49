#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "core/key_registry.h"
#include "mem/region/region.h"

namespace vorlane {

// The regions that are attached to an engine, by their folded names. Any thread may call it. What leaves it
// is handed to the caller, who destroys it when his locks are free.
class RegionCache final : public RegionObserver, public AtomObserver {
 public:
  RegionHandle find(const std::string& name) const;  // null when there is none

  // When another thread has attached a region under that name meanwhile, that one stays.
  void add(RegionHandle region);

  Deferred remove(const Region& region);  // null when it has left already

  Deferred region_changed(int64_t region_id) override;
  void atoms_changed(std::span<const int64_t> atom_ids) override;

 private:
  template <class Predicate>
  Deferred remove_if(Predicate is_meant);

  mutable std::mutex mutex_;
  std::unordered_map<std::string, RegionHandle> regions_;
};

}  // namespace vorlane
