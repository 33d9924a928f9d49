#include "sql/executor/ddl/create_index.h"

#include <fmt/format.h>

#include <algorithm>
#include <memory>

#include "base/ascii.h"
#include "sql/executor/ddl/definition_checks.h"
#include "sql/executor/write/index_build.h"
#include "sql/schema/catalog_save.h"
#include "sql/schema/schema_record.h"
#include "sql/value/refuse.h"
#include "sql/value/sql_error.h"
#include "txn/tree_state.h"

namespace vorlane {
namespace {

KeyColumn define_column_key(const TableSchema& table, const std::string& name,
                            std::optional<Collation> collation) {
  const TableColumn& column = table.columns[table.resolve_column(name)];
  if (column.is_virtual())
    refuse(fmt::format("cannot CREATE INDEX on VIRTUAL generated column '{}'", column.name));
  if (collation && column.data_type.tag == ValueTag::Interval)
    refuse(fmt::format("collations are not supported by type {}", column.data_type.to_string()));
  return {column.position, collation.value_or(column.collation)};
}

IndexKey define_key(const TableSchema& table, const IndexKeySpec& key) {
  if (const auto* computed = std::get_if<StoredExpr>(&key.value)) return *computed;
  return define_column_key(table, std::get<std::string>(key.value), key.collation);
}

// The columns that are stored beside the vectors.
std::vector<ColumnPosition> define_filters(const TableSchema& table, const IndexDef& index,
                                           const std::vector<std::string>& names) {
  if (!names.empty() && !std::holds_alternative<AnnKind>(index.kind))
    refuse("WITH (filters = ...) is only valid for USING ann indexes");
  std::vector<ColumnPosition> filters;
  for (const std::string& name : names) {
    const TableColumn& column = table.columns[table.resolve_column(name)];
    const bool is_key = std::ranges::any_of(index.keys, [&](const IndexKey& key) {
      const auto* key_column = std::get_if<KeyColumn>(&key);
      return key_column != nullptr && key_column->position == column.position;
    });
    if (is_key) refuse(fmt::format("ANN filter column '{}' cannot also be the indexed vector column", name));
    if (column.is_virtual())
      refuse(fmt::format("ANN filter column '{}' cannot be a VIRTUAL generated column", name));
    if (std::ranges::find(filters, column.position) == filters.end()) filters.push_back(column.position);
  }
  return filters;
}

IndexDef define_index(const TableSchema& table, const CreateIndexStmt& create) {
  IndexDef index = {.name = ascii_lower(create.index_name),
                    .unique = create.unique,
                    .kind = create.kind,
                    .predicate = create.predicate};
  for (const IndexKeySpec& key : create.keys) index.keys.push_back(define_key(table, key));
  index.ann_filter_cols = define_filters(table, index, create.ann_filter_cols);
  check_expressions(table, index);
  check_key_types(table, index);
  return index;
}

TablePtr find_indexed_table(const Catalog& catalog, const CreateIndexStmt& create) {
  TablePtr table = catalog.find_table(create.table_name);
  if (table == nullptr) throw SqlError(SqlError::TableNotFound, create.table_name);
  return table;
}

void save_with_index(const DdlContext& ddl, TableSchema table, const IndexDef& index) {
  table.indexes.push_back(index);
  ddl.catalog.insert_table(save_table_schema(ddl.txn, table));
}

}  // namespace

void execute_create_index(const DdlContext& ddl, const CreateIndexStmt& create) {
  const TablePtr table = find_indexed_table(ddl.catalog, create);
  if (table->find_index(create.index_name) != nullptr) {
    if (create.if_not_exists) return;
    throw SqlError(SqlError::IndexAlreadyExists, create.index_name);
  }
  const IndexDef index = define_index(*table, create);
  build_index(ddl.txn, *table, index, ddl.context);
  save_with_index(ddl, *table, index);
}

LastStep prepare_create_index(const QueryContext& snapshot, const CreateIndexStmt& create) {
  const TablePtr seen = find_indexed_table(snapshot.catalog, create);
  if (seen->find_index(create.index_name) != nullptr)
    return [&create](const DdlContext& ddl) { execute_create_index(ddl, create); };

  const IndexDef index = define_index(*seen, create);
  return [&create, seen, index, rows_seen = tree_state(snapshot.txn, seen->name),
          entries = std::make_shared<const EntryRun>(
              prepare_index(snapshot.txn, *seen, index, snapshot.context))](const DdlContext& ddl) {
    const TablePtr table = find_indexed_table(ddl.catalog, create);
    if (tree_state(ddl.txn, table->name) != rows_seen ||
        encode_table_schema(*table) != encode_table_schema(*seen))
      return execute_create_index(ddl, create);
    finish_index(ddl.txn, *table, index, *entries);
    save_with_index(ddl, *table, index);
  };
}

}  // namespace vorlane
