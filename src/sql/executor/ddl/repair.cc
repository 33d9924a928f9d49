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

// `build_index`, but a collision in the index of the primary key names that key.
void build_declared_index(const DdlContext& ddl, const TableSchema& table, const IndexDef& index) {
  try {
    build_index(ddl.txn, table, index, ddl.context);
  } catch (const SqlError& error) {
    if (error.kind() != SqlError::UniqueViolation || !index_backs_primary_key(table, index)) throw;
    throw SqlError(SqlError::UniqueViolation,
                   fmt::format("primary key of '{}' under its declared collation", table.name));
  }
}

// Nothing has kept an outdated index from rows that it cannot have today: they collide in it, or its
// expressions fail for them. If that were an error, nobody could write any more, to whatever table.
IndexState renew_index(const DdlContext& ddl, const TableSchema& table, const IndexDef& index) {
  const WriteTxn::Savepoint before = ddl.txn.set_savepoint();
  bool collides = false;
  try {
    rebuild_index(ddl, table, index);
    return IndexState::Current;
  } catch (const SqlError& error) {
    collides = error.kind() == SqlError::UniqueViolation;
  } catch (const StorageError& error) {
    if (error.kind() != StorageError::KeyTooLarge) throw;
  }
  ddl.txn.roll_back_to(before);
  if (index.is_in_force() && index.unique && !collides) return IndexState::Kept;
  ddl.txn.clear_table(ddl.txn.open_table(index_tree_name(table.name, index.name)));
  return IndexState::Failed;
}

void repair_table(const DdlContext& ddl, const TableSchema& table) {
  TableSchema repaired = table;
  bool has_changed = false;
  for (IndexDef& index : repaired.indexes) {
    if (!index.is_outdated()) continue;
    index.state = renew_index(ddl, table, index);
    index.has_other_rules = false;
    has_changed = true;
  }
  add_primary_key_index(repaired, ddl.catalog);
  add_foreign_key_indexes(repaired, ddl.catalog);
  if (!has_changed && repaired.indexes.size() == table.indexes.size()) return;
  for (size_t i = table.indexes.size(); i < repaired.indexes.size(); ++i)
    build_declared_index(ddl, table, repaired.indexes[i]);
  ddl.catalog.insert_table(save_table_schema(ddl.txn, repaired));
}

}  // namespace

std::vector<TablePtr> tables_by_name(const SchemaObjects& objects) {
  std::vector<TablePtr> tables;
  for (const auto& [name, table] : objects.tables) tables.push_back(table);
  std::ranges::sort(tables, {}, [](const TablePtr& table) -> const std::string& { return table->name; });
  return tables;
}

void rebuild_index(const DdlContext& ddl, const TableSchema& table, const IndexDef& index) {
  ddl.txn.drop_table(index_tree_name(table.name, index.name));
  if (std::holds_alternative<AnnKind>(index.kind)) drop_ann_segment(ddl.txn, table.name);
  build_declared_index(ddl, table, index);
}

bool needs_repair(const SchemaObjects& objects) noexcept {
  return objects.pk_index_gap || objects.fk_index_gap || objects.outdated_index;
}

void repair_indexes(const DdlContext& ddl) {
  if (!needs_repair(ddl.catalog.objects())) return;
  atomically(ddl, [&] {
    for (const TablePtr& table : tables_by_name(ddl.catalog.objects())) repair_table(ddl, *table);
    for (const auto& [name, table] : ddl.catalog.objects().tables)
      for (const TableForeignKey& key : table->foreign_keys)
        resolve_foreign_key(*find_parent(ddl.catalog, *table, key), key);
  });
}

}  // namespace vorlane
