#include "mem/repair/repair.h"

#include "mem/region/locked_write.h"
#include "mem/repair/dangling_rows.h"
#include "mem/repair/sealed_damage.h"

namespace vorlane {
namespace {

// No key is made or erased while the life cycle is shared, so the stores and the transaction show one moment.
bool is_sound(KeyRegistry& keys, Connection& connection) {
  const SharedKeyLifecycle lifecycle = keys.share_lifecycle();
  const Transaction transaction = Transaction::read(connection);
  const std::vector<RegionRow> regions = all_region_rows(connection);
  const RegionKeyReport region_keys = check_region_keys(keys, regions);
  return region_keys.strays.empty() && find_sealed_damage(keys, connection, regions, region_keys).empty() &&
         find_dangling_rows(connection, regions).empty();
}

void mend(DatabaseCore& database, Connection& connection) {
  KeyRegistry& keys = database.keys();
  LockedWrite write(database, connection, LockedWrite::GraphAndKeys);
  const std::vector<RegionRow> regions = all_region_rows(connection);
  const RegionKeyReport region_keys = check_region_keys(keys, regions);
  const SealedDamage damage = find_sealed_damage(keys, connection, regions, region_keys);
  delete_damaged(connection, damage);
  delete_dangling_rows(connection, find_dangling_rows(connection, regions));
  write.commit();

  write.flush_commits();
  for (const KeyRef& key : region_keys.strays) keys.erase_region_key(write.lifecycle(), key);
  keys.erase_atom_keys(write.lifecycle(), damage.stray_keys);
}

}  // namespace

void repair_memories(DatabaseCore& database, Connection& connection) {
  if (!is_sound(database.keys(), connection)) mend(database, connection);
}

}  // namespace vorlane
