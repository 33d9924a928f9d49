#include "mem/repair/repair.h"

#include <fmt/format.h>

#include <cstdio>

#include "mem/region/locked_write.h"
#include "mem/repair/dangling_rows.h"
#include "mem/repair/sealed_damage.h"

namespace vorlane {
namespace {

struct Findings {
  bool is_sound;
  uint64_t keyless_atoms;
};

// No key is made or erased while the life cycle is shared, so the stores and the transaction show one moment.
Findings look(KeyRegistry& keys, Connection& connection) {
  const SharedKeyLifecycle lifecycle = keys.share_lifecycle();
  const Transaction transaction = Transaction::read(connection);
  const std::vector<RegionRow> regions = all_region_rows(connection);
  const RegionKeyReport region_keys = check_region_keys(keys, regions);
  const SealedDamage damage = find_sealed_damage(keys, connection, regions, region_keys);
  keys.repair_stores(region_keys.awaited_slots, damage.awaited_slots);
  return {region_keys.strays.empty() && damage.empty() && find_dangling_rows(connection, regions).empty(),
          damage.keyless_atoms};
}

// Every operation passes over them as if they were forgotten.
void warn_of_keyless_atoms(uint64_t count) {
  std::fputs(fmt::format("vorlane-mem: {} sealed atoms cannot be read, since the file of atom keys lacks "
                         "their keys: it is older than the database, or damaged\n",
                         count)
                 .c_str(),
             stderr);
}

// Nothing is mended then: whatever the page names would pass for lost. Only who needs it fails.
void warn_of_damaged_page(const Error& error) {
  std::fputs(
      fmt::format("vorlane-mem: the memories were opened without being checked: {}\n", error.what()).c_str(),
      stderr);
}

bool is_damaged_page(const StorageError* error) {
  return error != nullptr &&
         (error->kind() == StorageError::PageTampered || error->kind() == StorageError::ChecksumMismatch);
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
  try {
    const Findings found = look(database.keys(), connection);
    if (found.keyless_atoms > 0) warn_of_keyless_atoms(found.keyless_atoms);
    if (!found.is_sound) mend(database, connection);
  } catch (const StorageError& error) {
    if (!is_damaged_page(&error)) throw;
    warn_of_damaged_page(error);
  } catch (const SqlError& error) {
    if (!is_damaged_page(error.storage())) throw;
    warn_of_damaged_page(error);
  }
}

}  // namespace vorlane
