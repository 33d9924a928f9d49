#include "sql/executor/ddl/drop.h"

#include <fmt/format.h>

#include "base/ascii.h"
#include "sql/executor/ddl/trigger.h"
#include "sql/schema/catalog_save.h"
#include "sql/schema/foreign_key.h"
#include "sql/schema/referencing_keys.h"
#include "sql/value/refuse.h"
#include "sql/value/sql_error.h"
#include "vector/stored_segment.h"

namespace vorlane {
namespace {

[[noreturn]] void refuse_index(std::string_view index, std::string_view reason, std::string_view table) {
  refuse(fmt::format("cannot drop index '{}': required {} '{}'", index, reason, table));
}

// Whether every constraint is still kept when only the indexes of `remaining` are left of the table.
void check_index_is_free(const Catalog& catalog, const IndexDef& index, const TableSchema& remaining) {
  if (index_backs_primary_key(remaining, index) && lacks_primary_key_index(remaining))
    refuse_index(index.name, "to enforce the primary key of", remaining.name);

  for (const TableForeignKey& key : remaining.foreign_keys) {
    const TableSchema* const parent = find_parent(catalog, remaining, key);
    if (parent == nullptr) throw SqlError(SqlError::TableNotFound, key.foreign_table);
    const ResolvedForeignKey referred = resolve_referenced_columns(*parent, key);
    if (find_child_index(remaining, key, referred.collations) == nullptr)
      refuse_index(index.name, "to enforce a foreign key on", remaining.name);
  }

  for (const ReferencingKey& reference : referencing_foreign_keys(catalog.objects(), remaining.name))
    if (!try_resolve_foreign_key(remaining, *reference.key))
      refuse_index(index.name, "by a reference to", remaining.name);
}

}  // namespace

void drop_stored_table(WriteTxn& txn, const Catalog& catalog, const TableSchema& table) {
  for (const IndexDef& index : table.indexes) txn.drop_table(index_tree_name(table.name, index.name));
  drop_ann_segment(txn, table.name);
  txn.drop_table(table.name);
  for (const TriggerPtr& trigger : triggers_of_table(catalog, table))
    delete_record(txn, kTriggerTree, trigger->name);
  delete_record(txn, kSchemaTree, table.name);
}

void drop_table(const DdlContext& ddl, const TableSchema& table, std::string_view name) {
  for (const ReferencingKey& reference : referencing_foreign_keys(ddl.catalog.objects(), table.name))
    if (reference.child->name != table.name)
      throw SqlError(SqlError::ForeignKeyViolation,
                     fmt::format("cannot drop table '{}': referenced by foreign key in '{}'", name,
                                 reference.child->name));

  drop_stored_table(ddl.txn, ddl.catalog, table);
  ddl.catalog.remove_table(table.name);
}

void execute_drop_table(const DdlContext& ddl, const DropTableStmt& drop) {
  const TablePtr table = ddl.catalog.find_table(drop.name);
  if (table == nullptr) {
    if (drop.if_exists) return;
    throw SqlError(SqlError::TableNotFound, drop.name);
  }
  if (ddl.catalog.objects().matviews.contains(table->name))
    refuse("DROP TABLE on a materialized view; use DROP MATERIALIZED VIEW");
  drop_table(ddl, *table, ascii_lower(drop.name));
}

void execute_drop_index(const DdlContext& ddl, const DropIndexStmt& drop) {
  const TablePtr table = ddl.catalog.find_index_owner(drop.index_name);
  if (table == nullptr) {
    if (drop.if_exists) return;
    throw SqlError(SqlError::IndexNotFound, drop.index_name);
  }
  const IndexDef& index = *table->find_index(drop.index_name);
  TableSchema remaining = *table;
  std::erase_if(remaining.indexes, [&](const IndexDef& other) { return other.name == index.name; });
  check_index_is_free(ddl.catalog, index, remaining);

  ddl.txn.drop_table(index_tree_name(table->name, index.name));
  if (std::holds_alternative<AnnKind>(index.kind)) drop_ann_segment(ddl.txn, table->name);
  ddl.catalog.insert_table(save_table_schema(ddl.txn, remaining));
}

}  // namespace vorlane
