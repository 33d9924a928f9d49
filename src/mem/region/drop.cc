#include "mem/region/drop.h"

#include "mem/error.h"
#include "mem/region/attach.h"
#include "mem/region/locked_write.h"
#include "mem/region/region_view.h"
#include "mem/tables/sealed_segment.h"
#include "mem/tables/similarity_rows.h"
#include "mem/tables/statements.h"

namespace vorlane {
namespace {

// The region's key, unless the store is missing or its slot holds nothing of it. A tombstone is written
// again: the erasure that made it may have failed on the way to the disk.
std::optional<KeyRef> region_key_to_erase(KeyRegistry& keys, const RegionRow& row) {
  if (!row.key_slot)
    throw invalid(
        "encrypted region '{}' has no key slot; refusing to delete its rows without destroying a key",
        row.name);
  if (!row.key_generation)
    throw invalid("encrypted region '{}' has no key generation; refusing to destroy it", row.name);
  keys.check_enabled();
  if (!keys.has_region_store()) return std::nullopt;

  const SlotRecord record = keys.read_region_key(*row.key_slot);
  if (record.state == SlotState::Tombstone || is_live(record, *row.key())) return row.key();
  if (record.state == SlotState::Live && record.owner_id == row.id)
    throw invalid("encrypted region '{}' key generation is stale; refusing to destroy rows", row.name);
  return std::nullopt;
}

// The keys of the region's atoms that are still there. Throws `AtomInUse`.
std::vector<KeyRef> atom_keys_to_erase(KeyRegistry& keys, Connection& connection, const RegionRow& row) {
  std::vector<KeyRef> live;
  for (const std::string& table : region_atom_tables(connection, row)) {
    const std::vector<KeyRef> named = all_atom_key_refs(connection, {table, row.id});
    keys.check_atoms_not_in_use(owners_of(named));
    if (!keys.has_atom_store()) continue;
    const std::vector<bool> lives = keys.check_atom_keys_live(named);
    for (size_t i = 0; i < named.size(); ++i)
      if (lives[i]) live.push_back(named[i]);
  }
  return live;
}

void delete_region_rows(Connection& connection, const RegionRow& row) {
  const Value id[] = {Value::integer(row.id)};
  for (const std::string& table : region_atom_tables(connection, row)) {
    const std::vector<int64_t> atoms = all_atom_ids(connection, {table, row.id});
    delete_atom_dependents(connection, atoms);
    delete_where_in(connection, {table, "id"}, atoms);
  }
  delete_similarity_policies(
      connection,
      query_ids(connection, "SELECT src_id FROM memory_similarity_policies WHERE region_id = $1", id));
  connection.execute("DELETE FROM memory_idempotency WHERE region_id = $1", id);
  connection.execute("DELETE FROM memory_regions WHERE id = $1", id);
}

// All that can be refused comes before the first key dies, and only the commit after it.
void drop_encrypted(DatabaseCore& database, LockedWrite& write, Connection& connection,
                    const RegionRow& row) {
  KeyRegistry& keys = database.keys();
  const std::string table = row.atom_table();
  const std::optional<KeyRef> region_key = region_key_to_erase(keys, row);
  std::vector<KeyRef> atom_keys = atom_keys_to_erase(keys, connection, row);
  if (const auto segment_key = remove_sealed_segment(connection, keys, {table, row.id}))
    atom_keys.push_back(*segment_key);

  const TreeState before = table_state(connection, table);
  delete_region_rows(connection, row);
  const TreeState after = table_state(connection, table);

  check_cancelled(database);
  write.ignore_cancellation();
  if (region_key) keys.erase_region_key(write.lifecycle(), *region_key);
  keys.erase_atom_keys(write.lifecycle(), atom_keys);
  write.commit();
  keys.notify_atoms_changed({table, before, after, row.id, {}});
}

}  // namespace

void drop_region(MemoryEngine& engine, std::string_view name) {
  with_mem_errors([&] {
    DatabaseCore& database = engine.database();
    check_cancelled(database);
    RegionBinder binder(engine, name);
    Connection connection(database.shared_from_this());

    // A region that does not exist needs no writer.
    {
      const SharedKeyLifecycle lifecycle = database.keys().share_lifecycle();
      if (!binder.find_row(connection)) return;
    }
    LockedWrite write(database, connection, LockedWrite::GraphAndKeys);
    const std::optional<RegionRow> row = binder.find_row(connection);
    if (!row) return;

    database.keys().check_region_not_in_use(row->id);
    if (row->encrypted) {
      drop_encrypted(database, write, connection, *row);
    } else {
      delete_region_rows(connection, *row);
      write.commit();
    }
    write.lifecycle().defer(database.keys().notify_region_changed(row->id));
    engine.forget_accesses(row->id);
  });
}

}  // namespace vorlane
