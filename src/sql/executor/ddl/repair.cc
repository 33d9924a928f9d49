#include "sql/executor/ddl/repair.h"

#include <fmt/format.h>

#include <algorithm>
#include <vector>

#include "sql/executor/ddl/atomically.h"
#include "sql/executor/ddl/constraint_indexes.h"
#include "sql/executor/write/index_build.h"
#include "sql/schema/catalog_save.h"
#include "sql/schema/foreign_key.h"
#include "sql/schema/referencing_keys.h"
#include "sql/value/sql_error.h"
#include "vector/stored_segment.h"

namespace vorlane {
namespace {

// Nothing has kept an outdated index from rows that it cannot have today: they collide in it, or its
// expressions fail for them. If that were an error, nobody could write any more, to whatever table.
IndexState renew_index(WriteTxn& txn, const TableSchema& table, const IndexDef& index,
                       const StatementContext& context) {
  const WriteTxn::Savepoint before = txn.set_savepoint();
  bool collides = false;
  try {
    rebuild_index(txn, table, index, context);
    return IndexState::Current;
  } catch (const SqlError& error) {
    collides = error.kind() == SqlError::UniqueViolation;
  } catch (const StorageError& error) {
    if (error.kind() != StorageError::KeyTooLarge) throw;
  }
  txn.roll_back_to(before);
  if (index.is_in_force() && index.unique && !collides) return IndexState::Kept;
  txn.clear_table(txn.open_table(index_tree_name(table.name, index.name)));
  return IndexState::Failed;
}

void repair_table(WriteTxn& txn, Catalog& catalog, const TableSchema& table,
                  const StatementContext& context) {
  TableSchema repaired = table;
  bool has_changed = false;
  for (IndexDef& index : repaired.indexes) {
    if (!index.is_outdated()) continue;
    index.state = renew_index(txn, table, index, context);
    index.has_other_rules = false;
    has_changed = true;
  }
  add_primary_key_index(repaired, catalog);
  add_foreign_key_indexes(repaired, catalog);
  if (!has_changed && repaired.indexes.size() == table.indexes.size()) return;
  for (size_t i = table.indexes.size(); i < repaired.indexes.size(); ++i)
    build_declared_index(txn, table, repaired.indexes[i], context);
  catalog.insert_table(save_table_schema(txn, repaired));
}

}  // namespace

std::vector<TablePtr> tables_by_name(const SchemaObjects& objects) {
  std::vector<TablePtr> tables;
  for (const auto& [name, table] : objects.tables) tables.push_back(table);
  std::ranges::sort(tables, {}, [](const TablePtr& table) -> const std::string& { return table->name; });
  return tables;
}

void build_declared_index(WriteTxn& txn, const TableSchema& table, const IndexDef& index,
                          const StatementContext& context) {
  try {
    build_index(txn, table, index, context);
  } catch (const SqlError& error) {
    if (error.kind() != SqlError::UniqueViolation || !index_backs_primary_key(table, index)) throw;
    throw SqlError(SqlError::UniqueViolation,
                   fmt::format("primary key of '{}' under its declared collation", table.name));
  }
}

void rebuild_index(WriteTxn& txn, const TableSchema& table, const IndexDef& index,
                   const StatementContext& context) {
  txn.drop_table(index_tree_name(table.name, index.name));
  if (std::holds_alternative<AnnKind>(index.kind)) drop_ann_segment(txn, table.name);
  build_declared_index(txn, table, index, context);
}

bool needs_repair(const SchemaObjects& objects) noexcept {
  return objects.pk_index_gap || objects.fk_index_gap || objects.outdated_index;
}

void repair_indexes(WriteTxn& txn, Catalog& catalog, const StatementContext& context) {
  if (!needs_repair(catalog.objects())) return;
  atomically(txn, catalog, [&] {
    for (const TablePtr& table : tables_by_name(catalog.objects()))
      repair_table(txn, catalog, *table, context);
    for (const auto& [name, table] : catalog.objects().tables)
      for (const TableForeignKey& key : table->foreign_keys)
        resolve_foreign_key(*find_parent(catalog, *table, key), key);
  });
}

}  // namespace vorlane
