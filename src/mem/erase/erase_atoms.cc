#include "mem/erase/erase_atoms.h"

#include "mem/region/region_read.h"
#include "mem/region/region_write.h"

namespace vorlane {

Erased erase_atoms(RegionWrite& write, std::span<const int64_t> ids) {
  if (ids.empty()) return {};
  const RegionAtoms atoms = write.region().atoms();
  Erased erased;
  if (write.region().encrypted())
    erased.keys = write.erase_after_commit(atom_key_refs_by_ids(write.connection(), atoms, ids));
  erased.rows = delete_atoms(write.connection(), atoms, ids);
  return erased;
}

Erased erase_chosen_atoms(DatabaseCore& database, const Region& region,
                          const std::function<std::vector<int64_t>(const RegionView&)>& choose) {
  if (read_region(database, region, choose).empty()) return {};
  return write_region(database, region,
                      [&](RegionWrite& write) { return erase_atoms(write, choose(write)); });
}

}  // namespace vorlane
