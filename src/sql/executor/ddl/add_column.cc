#include "sql/executor/ddl/add_column.h"

#include "sql/encoding/missing_column.h"
#include "sql/executor/ddl/constraint_indexes.h"
#include "sql/executor/ddl/definition.h"
#include "sql/executor/ddl/definition_checks.h"
#include "sql/executor/write/foreign_key_check.h"
#include "sql/executor/write/index_build.h"
#include "sql/executor/write/row_constraints.h"
#include "sql/executor/write/row_walk.h"
#include "sql/executor/write/table_rows.h"
#include "sql/schema/catalog_save.h"
#include "sql/schema/system_rules.h"
#include "sql/tree/expr_traits.h"
#include "sql/value/refuse.h"
#include "sql/value/sql_error.h"
#include "vector/stored_segment.h"

namespace vorlane {
namespace {

TableSchema with_column(const TableSchema& table, const ColumnSpec& column) {
  TableSchema widened = table;
  widened.columns.push_back(make_column(column, table.columns.size()));
  widened.check_physical_layout();
  widened.compute_layout();
  return widened;
}

void check_has_value_for_old_rows(const ColumnSpec& column) {
  if (!column.nullable && !column.default_value && !column.generated)
    refuse("cannot add NOT NULL column without DEFAULT to non-empty table");
  if (column.generated_kind == GeneratedKind::Stored)
    refuse("cannot add STORED generated column to non-empty table; use VIRTUAL or recreate the table");
}

void add_constraints(TableSchema& table, const Catalog& catalog, std::string_view written_name,
                     const AddColumn& add) {
  check_generated_columns(table);
  for (const TableCheckConstraint& check : add.further_checks) table.check_constraints.push_back(check);
  for (const ForeignKeyDef& key : add.foreign_keys)
    table.foreign_keys.push_back(make_foreign_key(catalog, table, written_name, key));
  if (!add.foreign_keys.empty()) check_foreign_keys(table, catalog);
  check_expressions(table);
}

// The table with no constraints but those that come with its last column. The others were tested when the
// rows were written, and one that reads the clock need not hold any more.
TableSchema with_new_constraints_only(TableSchema table, const AddColumn& add) {
  for (TableColumn& column : std::span(table.columns).first(table.columns.size() - 1)) {
    column.nullable = true;
    column.check.reset();
  }
  table.check_constraints = add.further_checks;
  table.foreign_keys.erase(table.foreign_keys.begin(),
                           table.foreign_keys.end() - static_cast<ptrdiff_t>(add.foreign_keys.size()));
  return table;
}

// Whether the DEFAULT may come out otherwise at another time, or where time zones are others or missing.
bool default_may_vary(const TableSchema& table, const TableColumn& column) {
  return column.default_value &&
         (!expr_is_constant(column.default_value->expr) || follows_system_rules(table, column));
}

// Afterwards each row can be read with the last column of `widened`, always reads the same, and keeps the
// constraints of that column.
void adopt_old_rows(const DdlContext& ddl, const TableSchema& widened, const AddColumn& add) {
  const TableColumn& column = widened.columns.back();
  const bool default_varies = default_may_vary(widened, column);
  if (!default_varies && !column.check && !column.generated && add.foreign_keys.empty()) {
    missing_column_value(column, widened.strict, ddl.context);
    return;
  }

  const TableSchema tested = with_new_constraints_only(widened, add);
  const RowConstraints& constraints = RowConstraints::of(tested);
  std::vector<ForeignKeyCheck> keys = foreign_key_checks(ddl.txn, ddl.catalog, tested, ddl.context);
  TableRows rows(ddl.txn, widened, ddl.context);
  walk_rows(ddl.txn, widened, ddl.context, [&](std::string_view key, Row& row) {
    constraints.check_new_row(row, ddl.context);
    for (ForeignKeyCheck& foreign_key : keys) foreign_key.check_row(row);
    if (default_varies) rows.update(key, row, row);
  });
}

TableSchema with_foreign_key_indexes(const DdlContext& ddl, const TableSchema& table) {
  TableSchema indexed = table;
  add_foreign_key_indexes(indexed, ddl.catalog);
  for (const IndexDef& index : std::span(indexed.indexes).subspan(table.indexes.size()))
    build_index(ddl.txn, table, index, ddl.context);
  return indexed;
}

}  // namespace

void add_column(const DdlContext& ddl, const TableSchema& table, std::string_view written_name,
                const AddColumn& add) {
  if (table.find_column(add.column.name)) {
    if (add.if_not_exists) return;
    throw SqlError(SqlError::DuplicateColumn, add.column.name);
  }
  if (add.column.is_primary_key) refuse("cannot add PRIMARY KEY column via ALTER TABLE");
  TableSchema widened = with_column(table, add.column);
  const bool has_rows = ddl.txn.open_tree(table.name).entries != 0;
  if (has_rows) check_has_value_for_old_rows(add.column);
  add_constraints(widened, ddl.catalog, written_name, add);

  drop_ann_segment(ddl.txn, table.name);
  if (has_rows) adopt_old_rows(ddl, widened, add);
  ddl.catalog.insert_table(save_table_schema(ddl.txn, with_foreign_key_indexes(ddl, widened)));
}

}  // namespace vorlane
