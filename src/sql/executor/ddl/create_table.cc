#include "sql/executor/ddl/create_table.h"

#include "base/ascii.h"
#include "sql/executor/ddl/constraint_indexes.h"
#include "sql/executor/ddl/definition.h"
#include "sql/executor/ddl/definition_checks.h"
#include "sql/schema/catalog_save.h"
#include "sql/value/refuse.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

void set_primary_key(TableSchema& table, const std::vector<std::string>& names) {
  for (const std::string& name : names) {
    const ColumnPosition position = table.resolve_column(name);
    if (table.is_key_column(position)) throw SqlError(SqlError::DuplicateColumn, name);
    table.primary_key.push_back(position);
  }
}

// Whether the statement has something to do.
bool is_name_free(const Catalog& catalog, const CreateTableStmt& create) {
  if (is_reserved_name(ascii_lower(create.name))) refuse("cannot create table with internal name");
  if (catalog.find_view(create.name) != nullptr) throw SqlError(SqlError::ViewAlreadyExists, create.name);
  if (!catalog.relation_exists(create.name)) return true;
  if (!create.if_not_exists) throw SqlError(SqlError::TableAlreadyExists, create.name);
  return false;
}

TableSchema define_table(const Catalog& catalog, const CreateTableStmt& create) {
  if (create.primary_key.empty()) throw SqlError(SqlError::PrimaryKeyRequired);
  TableSchema table;
  table.name = ascii_lower(create.name);
  if (create.temporary) table.name = temp_table_name(catalog.session(), table.name);
  table.columns = make_columns(create.columns);
  check_generated_columns(table);
  set_primary_key(table, create.primary_key);
  table.check_constraints = create.check_constraints;
  for (const ForeignKeyDef& key : create.foreign_keys)
    table.foreign_keys.push_back(make_foreign_key(catalog, table, create.name, key));
  table.strict = create.strict;
  table.compute_layout();
  table.check_physical_layout();
  return table;
}

void add_constraint_indexes(TableSchema& table, const Catalog& catalog,
                            std::span<const UniqueIndexDef> unique_constraints) {
  add_unique_indexes(table, unique_constraints);
  add_primary_key_index(table, catalog);
  check_foreign_keys(table, catalog);
  add_foreign_key_indexes(table, catalog);
}

}  // namespace

void create_trees(WriteTxn& txn, const TableSchema& table) {
  txn.create_table(table.name);
  for (const IndexDef& index : table.indexes) txn.create_table(index_tree_name(table.name, index.name));
}

void execute_create_table(const DdlContext& ddl, const CreateTableStmt& create) {
  if (!is_name_free(ddl.catalog, create)) return;
  TableSchema table = define_table(ddl.catalog, create);
  add_constraint_indexes(table, ddl.catalog, create.unique_indices);
  check_expressions(table);

  create_trees(ddl.txn, table);
  ddl.catalog.insert_table(save_table_schema(ddl.txn, table));
  if (create.temporary) ddl.catalog.add_temp_name(ascii_lower(create.name), table.name);
}

}  // namespace vorlane
