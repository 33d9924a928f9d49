#include "mem/repair/repair.h"

#include <fmt/format.h>

#include <cerrno>
#include <cstdio>

#include "core/work_scope.h"
#include "mem/region/locked_write.h"
#include "mem/repair/dangling_rows.h"
#include "mem/repair/sealed_damage.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

struct Findings {
  bool is_sound;
  uint64_t keyless_atoms;
};

// Finishes what was interrupted in the stores of keys, and finds what else is to be mended. No key is made or
// erased while the life cycle is shared, so the stores and the transaction show one moment.
Findings repair_key_stores(DatabaseCore& database, Connection& connection) {
  KeyRegistry& keys = database.keys();
  const SharedKeyLifecycle lifecycle = keys.share_lifecycle();
  const WorkScope scope(database, {.spares_cache = true});
  const Transaction transaction = Transaction::read(connection);
  const std::vector<RegionRow> regions = all_region_rows(connection);
  const RegionKeyReport region_keys = check_region_keys(keys, regions);
  keys.repair_region_store(region_keys.awaited_slots);
  const SealedDamage damage = find_sealed_damage(keys, connection, regions, region_keys);
  keys.repair_atom_store(damage.awaited_slots);
  const bool is_sound =
      region_keys.strays.empty() && damage.empty() && find_dangling_rows(connection, regions).empty();
  if (is_sound) LeftKeys::of(database).clear();
  return {is_sound, damage.keyless_atoms};
}

void warn(std::string_view text) { std::fputs(fmt::format("vorlane-mem: {}\n", text).c_str(), stderr); }

// Every operation passes over them as if they were forgotten.
void warn_of_keyless_atoms(uint64_t count) {
  const char* const reason = "it is older than the database, or damaged";
  warn(fmt::format("{} sealed atoms cannot be read, since the file of atom keys lacks their keys: {}", count,
                   reason));
}

// Whether a page is behind the error that was damaged, lost, or is of another age than the rest.
bool tells_of_damaged_page(const Error& error) {
  const auto* const sql_error = dynamic_cast<const SqlError*>(&error);
  const auto* const cause = sql_error ? sql_error->storage() : dynamic_cast<const StorageError*>(&error);
  if (cause == nullptr) return false;
  switch (cause->kind()) {
    case StorageError::PageTampered:
    case StorageError::ChecksumMismatch:
    case StorageError::DatabaseCorrupted:
    case StorageError::InvalidPageType:
    case StorageError::PageOutOfBounds:
    case StorageError::CorruptOverflowChain:
      return true;
    case StorageError::Io: {
      const int code = cause->io_error().code;
      return code == EIO || code == 0;  // the system has no number for the end of a file that was cut short
    }
    default:
      return false;
  }
}

void mend(DatabaseCore& database, Connection& connection) {
  KeyRegistry& keys = database.keys();
  LockedWrite write(database, connection, LockedWrite::GraphAndKeys);
  const std::vector<RegionRow> regions = all_region_rows(connection);
  const RegionKeyReport region_keys = check_region_keys(keys, regions);
  const SealedDamage damage = find_sealed_damage(keys, connection, regions, region_keys);
  delete_damaged(connection, damage);
  delete_dangling_rows(connection, find_dangling_rows(connection, regions));
  // The rows of these keys may have gone with a commit that never reached the disk: a flush that has failed
  // once finds nothing to write the next time. A new commit does.
  connection.txn().writer()->force_rewrite({});
  write.commit_and_erase({region_keys.strays, damage.stray_keys}, [] {});
  LeftKeys::of(database).clear();
}

}  // namespace

void repair_memories(DatabaseCore& database, Connection& connection) {
  Findings found;
  try {
    found = repair_key_stores(database, connection);
  } catch (const Error& error) {
    if (!tells_of_damaged_page(error)) throw;
    // Nothing is mended, since what the page names would pass for lost. Only who needs it fails.
    return warn(fmt::format("the memories were opened without being checked: {}", error.what()));
  }
  if (found.keyless_atoms > 0) warn_of_keyless_atoms(found.keyless_atoms);
  if (!found.is_sound) mend(database, connection);
}

}  // namespace vorlane
