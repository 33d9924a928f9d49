#include "sql/executor/ddl/reindex.h"

#include <algorithm>

#include "sql/executor/ddl/atomically.h"
#include "sql/executor/ddl/repair.h"
#include "sql/schema/catalog_save.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

// In older files they compare by their bytes.
TableSchema with_intervals_by_length(TableSchema table) {
  for (TableColumn& column : table.columns)
    if (column.data_type.tag == ValueTag::Interval) column.collation = Collation::IntervalLength;
  for (IndexDef& index : table.indexes)
    for (IndexKey& key : index.keys)
      if (auto* plain = std::get_if<KeyColumn>(&key))
        if (table.columns[plain->position].data_type.tag == ValueTag::Interval)
          plain->collation = Collation::IntervalLength;
  return table;
}

void reindex_tables(const DdlContext& ddl, std::vector<TablePtr> tables) {
  for (TablePtr& table : tables) {
    TableSchema renewed = with_intervals_by_length(*table);
    for (IndexDef& index : renewed.indexes) index.state = IndexState::Current;
    table = std::make_shared<const TableSchema>(save_table_schema(ddl.txn, renewed));
    for (const IndexDef& index : table->indexes) rebuild_index(ddl, *table, index);
  }
  ddl.catalog.change([&](SchemaObjects& objects) {
    for (const TablePtr& table : tables) objects.tables[table->name] = table;
  });
  repair_indexes(ddl);
}

void reindex_index(const DdlContext& ddl, const TableSchema& table, std::string_view name) {
  const IndexDef& index = *table.find_index(name);
  rebuild_index(ddl, table, index);
  if (index.is_current()) return;
  TableSchema renewed = table;
  std::ranges::find(renewed.indexes, index.name, &IndexDef::name)->state = IndexState::Current;
  ddl.catalog.insert_table(save_table_schema(ddl.txn, renewed));
}

void reindex_target(const DdlContext& ddl, const ReindexStmt& reindex) {
  if (reindex.target == ReindexStmt::All) return reindex_tables(ddl, tables_by_name(ddl.catalog.objects()));
  if (reindex.target != ReindexStmt::Index)
    if (const TablePtr table = ddl.catalog.find_table(reindex.name)) return reindex_tables(ddl, {table});
  if (reindex.target != ReindexStmt::Table)
    if (const TablePtr owner = ddl.catalog.find_index_owner(reindex.name))
      return reindex_index(ddl, *owner, reindex.name);
  throw SqlError(reindex.target == ReindexStmt::Index ? SqlError::IndexNotFound : SqlError::TableNotFound,
                 reindex.name);
}

}  // namespace

void execute_reindex(const DdlContext& ddl, const ReindexStmt& reindex) {
  atomically(ddl, [&] {
    reindex_target(ddl, reindex);
    ddl.txn.check();
  });
}

}  // namespace vorlane
