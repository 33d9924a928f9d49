#include "sql/planner/table_columns.h"

#include <utility>

#include "base/ascii.h"
#include "base/ordered_set.h"
#include "sql/encoding/null_tests.h"
#include "sql/eval/bind_names.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/replace_columns.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

struct TableSource {
  explicit TableSource(const TableSchema& table) {
    for (const TableColumn& column : table.columns)
      columns.push_back({column.name, column.data_type, column.collation});
  }

  std::vector<SourceColumn> columns;
};

struct LentTable {
  std::weak_ptr<const TableSchema> table;  // itself; none of the catalog's
};

}  // namespace

const std::vector<SourceColumn>& source_columns(const TableSchema& table) {
  return table.attachments.get<TableSource>(table).columns;
}

std::vector<KnownColumn> known_columns(const TableSchema& table, uint32_t source) {
  std::vector<KnownColumn> columns;
  for (const TableColumn& column : table.columns) columns.push_back({&table, column.position, source});
  return columns;
}

void lend(const TablePtr& table) { table->attachments.get<LentTable>().table = table; }

std::vector<TablePtr> lent_tables(std::span<const KnownColumn> columns) {
  std::vector<TablePtr> tables;
  const TableSchema* last = nullptr;
  for (const KnownColumn& column : columns)
    if (column.table != nullptr && column.table != std::exchange(last, column.table))
      if (TablePtr table = column.table->attachments.get<LentTable>().table.lock())
        tables.push_back(std::move(table));
  return tables;
}

Expr with_column_names(Expr expr, const TableSchema& table) {
  replace_columns(expr, [&](const InputRefExpr& column) {
    return ColumnExpr{ascii_lower(table.columns[column.index].name)};
  });
  return expr;
}

std::optional<std::vector<ColumnPosition>> find_block_columns(const SelectStmt& select,
                                                              const TableSchema& table,
                                                              SuppliedRows supplied) {
  if (has_wildcard(select)) return std::nullopt;
  const ColumnScope& scope = table_scope(table);
  std::vector<ColumnPosition> columns;
  const auto add = [&](const Expr& expr) {
    const uint32_t position = named_position(expr, scope, supplied);
    if (position < scope.size()) columns.push_back(static_cast<ColumnPosition>(position));
    return false;
  };
  // In subqueries as well: a name there can mean a column of this block.
  any_expr(select.columns, add);
  any_expr(select.group_by, add);
  any_expr(select.having, add);
  any_expr(select.order_by, add);
  make_ordered_set(columns);
  if (columns.size() == table.columns.size() && find_null_tests(select, table).empty()) return std::nullopt;
  return columns;
}

Expr find_sorted_expr(const OrderByItem& item, const SelectStmt& select, const TableSchema& table) {
  if (!item.output_ordinal) return item.expr;
  size_t position = *item.output_ordinal;
  for (const SelectColumn& output : select.columns) {
    const size_t width = is_wildcard(output) ? table.columns.size() : 1;
    if (position < width)
      return is_wildcard(output) ? ColumnExpr{ascii_lower(table.columns[position].name)} : output.expr;
    position -= width;
  }
  return {};
}

}  // namespace vorlane
