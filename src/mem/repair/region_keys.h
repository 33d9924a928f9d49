#pragma once

#include <cstdint>
#include <span>
#include <unordered_set>
#include <vector>

#include "core/key_registry.h"
#include "mem/tables/region_row.h"

namespace vorlane {

// How the region key store agrees with the rows of the regions. An encrypted region that is in neither set is
// forgotten.
struct RegionKeyReport {
  std::unordered_set<int64_t> with_key;

  // Regions whose key was never in this store: the file is missing, or another was begun in its place. Theirs
  // may come back, so nothing of them is touched.
  std::unordered_set<int64_t> key_elsewhere;
  AwaitedSlots awaited_slots;  // which these name

  std::vector<KeyRef> strays;  // live keys of regions that have no row
};

RegionKeyReport check_region_keys(KeyRegistry& keys, std::span<const RegionRow> regions);

}  // namespace vorlane
