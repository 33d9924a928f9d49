#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "mem/region/stored_region.h"

namespace vorlane {

// All regions of a database, in the order of the bytes of their names. None of these needs an engine, and
// the texts that they return are charged to the budget of the output.

// Throws `Invalid` unless the database has a table of regions that the operations without a model can read.
void check_region_table(DatabaseCore& database);

// Fails as a whole with `RegionForgotten` when the key of one of them is gone.
std::vector<RegionIdentity> operational_regions(DatabaseCore& database);

// Asks for no key, so it lists forgotten regions too.
std::vector<RegionIdentity> stored_regions(DatabaseCore& database);

struct RegionInventory {
  RegionIdentity region;
  std::optional<uint64_t> live_atoms = {};
  std::optional<std::string> unavailable = {};  // why they could not be counted
};

// No key is made or erased from the first count to the last.
std::vector<RegionInventory> region_inventory(DatabaseCore& database);

}  // namespace vorlane
