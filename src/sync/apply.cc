#include "sync/apply.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/utf8.h"
#include "core/database.h"
#include "sql/encoding/successor.h"
#include "sql/schema/catalog_load.h"
#include "sql/value/sql_error.h"
#include "sync/limits.h"
#include "txn/tree/cursor.h"
#include "txn/write_txn.h"

namespace vorlane {
namespace {

// Entries.

bool is_stored(WriteTxn& txn, OpenTable& table, const PatchEntry& entry) {
  std::string stored;  // may be as long as the whole patch, and is gone before the new value takes its pages
  return txn.get(table, entry.key, stored) && stored == entry.value;
}

// Most of what is sent is often there already. It is left alone, so that no page changes.
PatchCounts apply_plain(WriteTxn& txn, OpenTable& table, const Patch& patch) {
  const bool was_empty = table.tree.entry_count == 0;
  patch.for_each_entry([&](const PatchEntry& entry) {
    if (entry.kind == EntryKind::Tombstone)
      txn.remove(table, entry.key);
    else if (was_empty || !is_stored(txn, table, entry))
      txn.insert(table, entry.key, entry.value);
    txn.spill_beyond(SyncLimits::kKeptPages);
  });
  return {.applied = patch.size()};
}

PatchCounts apply_crdt(WriteTxn& txn, OpenTable& table, const Patch& patch) {
  PatchCounts counts;
  std::string stored;
  patch.for_each_entry([&](const PatchEntry& entry) {
    if (!txn.get(table, entry.key, stored)) stored.clear();
    const auto [winner, value] = merge_crdt(stored, entry.value);
    if (value != stored) txn.insert(table, entry.key, value);
    txn.spill_beyond(SyncLimits::kKeptPages);
    counts.applied += winner == CrdtMerge::Incoming;
    counts.kept_local += winner == CrdtMerge::Stored;
    counts.unchanged += winner == CrdtMerge::Identical;
  });
  return counts;
}

OpenTable& open_or_create(WriteTxn& txn, std::string_view name) {
  OpenTable* const table = txn.find_table(name);
  return table != nullptr ? *table : txn.create_table(name);
}

PatchCounts apply_entries(WriteTxn& txn, std::string_view name, const Patch& patch) {
  OpenTable& table = open_or_create(txn, name);
  return patch.mode() == PatchMode::Crdt ? apply_crdt(txn, table, patch) : apply_plain(txn, table, patch);
}

// Definitions.

template <class... Fields>
[[noreturn]] void refuse(fmt::format_string<Fields...> reason, Fields&&... fields) {
  throw StorageError(StorageError::Sync, to_utf8_lossy(fmt::format(reason, std::forward<Fields>(fields)...)));
}

size_t size_of_definitions(WriteTxn& txn) {
  size_t size = 0;
  for (const std::string_view name : kCatalogTrees) {
    const std::optional<TreeInfo> tree = txn.find_tree(name);
    if (!tree) continue;
    Cursor cursor(txn, tree->root);
    for (bool more = cursor.seek(""); more; more = cursor.next())
      size += cursor.key().size() + cursor.value().size();
  }
  return size;
}

std::shared_ptr<const SchemaObjects> load_definitions(WriteTxn& txn) {
  try {
    return load_schema_objects(txn);
  } catch (const SqlError& error) {
    refuse("the definitions cannot be read: {}", error.what());
  }
}

[[noreturn]] void refuse_as_different(std::string_view table) {
  refuse("table '{}' is defined differently on the two sides", table);
}

// The session may end before the rows of a new table have come, so it gets its tree with its definition.
void admit_table(WriteTxn& txn, const TableSchema& table, const SchemaObjects& before) {
  if (!table.indexes.empty()) refuse("table '{}' has an index, and indexes are not synchronized", table.name);
  const bool has_rows = open_or_create(txn, table.name).tree.entry_count > 0;
  const auto old = before.tables.find(table.name);
  if (!has_rows || old == before.tables.end()) return;
  try {
    if (!can_read_rows_of(txn, *old->second, table))
      refuse(
          "table '{}' is defined differently on the two sides: rename the target's table, push, and copy its "
          "rows into the new one",
          table.name);
  } catch (const SqlError& error) {
    refuse("the rows of table '{}' cannot be read: {}", table.name, error.what());
  }
}

bool has_rows(WriteTxn& txn, const SchemaObjects& objects, std::string_view table) {
  return objects.tables.contains(table) && txn.open_table(table).tree.entry_count > 0;
}

// A view hides the table of its name, and a materialised one replaces its rows. The pusher's own views come
// after the definitions of his tables and before their rows, so rows that a new one meets are the target's.
void check_names(WriteTxn& txn, const SchemaObjects& before, const SchemaObjects& now) {
  for (const auto& [name, view] : now.views) {
    const bool hides_new_table = now.tables.contains(name) && !before.tables.contains(name);
    if (before.views.contains(name) ? hides_new_table : has_rows(txn, now, name)) refuse_as_different(name);
  }
  for (const auto& [name, view] : now.matviews)
    if (!before.matviews.contains(name) && has_rows(txn, now, view->storage_table)) refuse_as_different(name);
}

PatchCounts apply_definitions(WriteTxn& txn, std::string_view tree, const Patch& patch) {
  const auto before = load_definitions(txn);
  const size_t size_before = size_of_definitions(txn);
  const PatchCounts counts = apply_entries(txn, tree, patch);
  if (const size_t size = size_of_definitions(txn); size > std::max(size_before, SyncLimits::kDefinitions))
    refuse("definitions are {} bytes, sync limit is {}", size, SyncLimits::kDefinitions);

  const auto now = load_definitions(txn);
  for (const auto& [name, table] : now->tables) {
    admit_table(txn, *table, *before);
    txn.spill_beyond(SyncLimits::kKeptPages);
  }
  check_names(txn, *before, *now);
  return counts;
}

}  // namespace

std::optional<ApplyOutcome> apply_patch(DatabaseCore& database, std::string_view table, const Patch& patch,
                                        uint64_t generation) {
  std::unique_ptr<WriteTxn> txn = database.txn_manager().begin_write_at(generation);
  if (txn == nullptr) return std::nullopt;
  txn->limits = database.work_limits();

  const bool defines = std::find(kCatalogTrees.begin(), kCatalogTrees.end(), table) != kCatalogTrees.end();
  const PatchCounts counts =
      defines ? apply_definitions(*txn, table, patch) : apply_entries(*txn, table, patch);
  return ApplyOutcome{counts, commit(std::move(txn))};
}

}  // namespace vorlane
