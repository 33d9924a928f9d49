#include "sql/schema/table_scope.h"

#include <algorithm>

#include "base/ordered_set.h"
#include "sql/eval/bind_names.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

struct TableScope {
  explicit TableScope(const TableSchema& table) : names(scope_columns(table)) {}

  static std::vector<ScopeColumn> scope_columns(const TableSchema& table) {
    std::vector<ScopeColumn> columns;
    for (const TableColumn& column : table.columns) columns.push_back({column.name, column.collation});
    return columns;
  }

  ColumnScope names;
};

void collect_positions(const Expr& expr, const ColumnScope& scope, std::vector<ColumnPosition>& positions) {
  const uint32_t position = named_position(expr, scope, {});
  if (position < scope.size()) positions.push_back(static_cast<ColumnPosition>(position));
  for_each_child(expr, [&](const Expr& child) { collect_positions(child, scope, positions); });
}

}  // namespace

const ColumnScope& table_scope(const TableSchema& table) {
  return table.attachments.get<TableScope>(table).names;
}

const TableColumn* named_column(const Expr& node, const TableSchema& table) noexcept {
  const auto* column = node.as<ColumnExpr>();
  const auto* qualified = node.as<QualifiedColumnExpr>();
  if (column == nullptr && qualified == nullptr) return nullptr;
  const auto position = table.find_column(column != nullptr ? column->name : qualified->column);
  return position ? &table.columns[*position] : nullptr;
}

std::vector<ColumnPosition> expr_column_positions(const Expr& expr, const TableSchema& table) {
  std::vector<ColumnPosition> positions;
  collect_positions(expr, table_scope(table), positions);
  make_ordered_set(positions);
  return positions;
}

}  // namespace vorlane
