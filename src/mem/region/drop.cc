#include "mem/region/drop.h"

#include <algorithm>
#include <iterator>

#include "mem/access_log.h"
#include "mem/error.h"
#include "mem/region/atom_history.h"
#include "mem/region/attach.h"
#include "mem/region/locked_write.h"
#include "mem/region/region_view.h"
#include "mem/region/when_unused.h"
#include "mem/tables/sealed_segment.h"
#include "mem/tables/similarity_rows.h"
#include "mem/tables/statements.h"

namespace vorlane {
namespace {

// Nothing when the store is missing or has no such key.
std::optional<KeyRef> find_region_key(KeyRegistry& keys, const RegionRow& row) {
  if (!row.key_slot)
    throw invalid(
        "encrypted region '{}' has no key slot; refusing to delete its rows without destroying a key",
        row.name);
  if (!row.key_generation)
    throw invalid("encrypted region '{}' has no key generation; refusing to destroy it", row.name);
  keys.check_enabled();
  if (!keys.has_region_store()) return std::nullopt;

  if (keys.may_have_region_key(*row.key())) return row.key();
  const SlotOutcome slot = keys.read_region_keys({{*row.key_slot}}).front();
  const auto* record = std::get_if<SlotRecord>(&slot);
  if (record != nullptr && record->state == SlotState::Live && record->owner_id == row.id)
    throw invalid("encrypted region '{}' key generation is stale; refusing to destroy rows", row.name);
  return std::nullopt;
}

// Throws `AtomInUse`.
std::vector<KeyRef> find_atom_keys(KeyRegistry& keys, Connection& connection, const RegionRow& row) {
  std::vector<KeyRef> named;
  for (const std::string& table : region_atom_tables(connection, row))
    std::ranges::copy(all_atom_key_refs(connection, {table, row.id}), std::back_inserter(named));
  keys.check_atoms_not_in_use(owners_of(named));
  return keys.has_atom_store() ? keys.live_atom_keys(named) : std::vector<KeyRef>();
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

// Removes the segment, which lies in no table, within the caller's transaction.
DoomedKeys release_keys(KeyRegistry& keys, Connection& connection, const RegionRow& row) {
  DoomedKeys doomed;
  if (const auto region_key = find_region_key(keys, row)) doomed.regions.push_back(*region_key);
  doomed.atoms = find_atom_keys(keys, connection, row);
  if (const auto segment_key = remove_sealed_segment(connection, keys, {row.atom_table(), row.id}))
    doomed.atoms.push_back(*segment_key);
  return doomed;
}

void drop_found(MemoryEngine& engine, LockedWrite& write, Connection& connection, const RegionRow& row) {
  KeyRegistry& keys = engine.database().keys();
  keys.check_region_not_in_use(row.id);
  DoomedKeys doomed = row.encrypted ? release_keys(keys, connection, row) : DoomedKeys();
  const std::string table = row.atom_table();
  const TreeState before = table_state(connection, table);
  delete_region_rows(connection, row);
  const TreeState after = table_state(connection, table);

  AtomHistory::of(engine.database(), table).add({before, after, row.id});
  write.commit_and_erase(std::move(doomed), [&] {
    write.lifecycle().defer(keys.notify_region_changed(row.id));
    AccessLog::of(engine.database()).forget(row.id);
  });
}

}  // namespace

void drop_region(MemoryEngine& engine, std::string_view name) {
  with_mem_errors([&] {
    DatabaseCore& database = engine.database();
    check_cancelled(database);
    RegionBinder binder(engine, name);
    Connection connection(database.shared_from_this());

    // A region that does not exist needs no writer.
    std::optional<RegionRow> found;
    {
      const SharedKeyLifecycle lifecycle = database.keys().share_lifecycle();
      found = binder.find_row(connection);
    }
    if (found)
      when_unused(database, found->id, [&] {
        LockedWrite write(database, connection, LockedWrite::GraphAndKeys);
        if (const auto row = binder.find_row(connection)) drop_found(engine, write, connection, *row);
      });
    erase_left_keys(database);
  });
}

}  // namespace vorlane
