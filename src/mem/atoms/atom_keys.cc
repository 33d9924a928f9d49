#include "mem/atoms/atom_keys.h"

#include <algorithm>
#include <cerrno>

#include "core/database.h"
#include "mem/error.h"
#include "mem/region/region.h"
#include "mem/tables/reembed_mark.h"
#include "mem/tables/statements.h"
#include "mem/tables/stored_row.h"

namespace vorlane {
namespace {

MemError missing_store() { return invalid("atom key store is missing for a non-empty encrypted region"); }

bool has_atoms(Connection& connection, const RegionRow& row) {
  return std::ranges::any_of(region_atom_tables(connection, row), [&](const std::string& table) {
    return !query_ids(connection,
                      fmt::format("SELECT id FROM {} WHERE region_id = {} LIMIT 1", table, row.id))
                .empty();
  });
}

std::vector<SlotRecord> read_slots(DatabaseCore& database, std::span<const KeyRef> keys) {
  std::vector<uint32_t> slots;
  slots.reserve(keys.size());
  for (const KeyRef& key : keys) slots.push_back(key.slot);
  try {
    return database.keys().read_atom_keys(slots);
  } catch (const StorageError& error) {
    if (error.kind() != StorageError::Io || error.io_error().code != ENOENT) throw;
    throw missing_store();
  }
}

}  // namespace

std::vector<KeyRef> decode_atom_key_rows(std::span<const Row> rows, size_t slot_position) {
  std::vector<KeyRef> keys;
  keys.reserve(rows.size());
  for (const Row& row : rows)
    keys.push_back(
        decode_atom_key_ref(expect_integer_value(row[0]), row[slot_position], row[slot_position + 1]));
  return keys;
}

std::vector<std::optional<WrappedKey>> read_atom_key_records(DatabaseCore& database,
                                                             std::span<const KeyRef> keys) {
  const std::vector<SlotRecord> records = read_slots(database, keys);
  std::vector<std::optional<WrappedKey>> wrapped_keys(keys.size());
  for (size_t i = 0; i < keys.size(); ++i)
    if (is_live(records[i], keys[i])) wrapped_keys[i] = records[i].wrapped_key;
  return wrapped_keys;
}

void check_atom_store_not_missing(DatabaseCore& database, Connection& connection) {
  if (database.keys().has_atom_store()) return;
  for (const RegionRow& row : all_region_rows(connection))
    if (row.encrypted && !is_forgotten(database, row) && has_atoms(connection, row)) throw missing_store();
}

}  // namespace vorlane
