#include "mem/erase/erase_atoms.h"

#include <utility>

#include "mem/region/region_read.h"
#include "mem/region/region_write.h"

namespace vorlane {

Erased erase_atoms(RegionWrite& write, std::span<const int64_t> ids) {
  if (ids.empty()) return {};
  const RegionAtoms atoms = write.region().atoms();
  if (!write.region().encrypted()) return {.rows = delete_atoms(write.connection(), atoms, ids)};

  const std::vector<KeyRef> keys = atom_key_refs_by_ids(write.connection(), atoms, ids);
  std::vector<SlotErasure> erasures = write.erase_keys(keys);
  return {delete_existing_atoms(write.connection(), atoms.table, owners_of(keys)), std::move(erasures)};
}

Erased erase_chosen_atoms(DatabaseCore& database, const Region& region,
                          const std::function<std::vector<int64_t>(const RegionView&)>& choose) {
  if (read_region(database, region, choose).empty()) return {};
  return write_region(database, region,
                      [&](RegionWrite& write) { return erase_atoms(write, choose(write)); });
}

}  // namespace vorlane
