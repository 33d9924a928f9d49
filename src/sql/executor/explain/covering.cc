#include "sql/executor/explain/covering.h"

#include <algorithm>

#include "sql/planner/indexed_search.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/table_select.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

template <class... Kinds>
bool is_one_of(const Expr& expr) {
  return (expr.as<Kinds>() || ...);
}

bool is_operator(const Expr& expr) {
  return is_one_of<BinaryExpr, IsDistinctFromExpr, UnaryExpr, IsNullExpr, IsNotNullExpr, BetweenExpr>(expr);
}

bool has_inverted_operator(const Expr& expr) {
  return is_search(expr) || (is_operator(expr) && any_child(expr, has_inverted_operator));
}

bool is_intricate(const Expr& expr) {
  if (is_name(expr) || expr.as<LiteralExpr>()) return false;
  if (!is_operator(expr) && !is_one_of<InListExpr, CaseExpr, CoalesceExpr>(expr)) return true;
  constexpr BinOp kOfPaths[] = {BinOp::JsonPathExists, BinOp::JsonPathMatch, BinOp::JsonPathExistsTz,
                                BinOp::JsonPathMatchTz};
  const auto* binary = expr.as<BinaryExpr>();
  return (binary != nullptr && std::ranges::count(kOfPaths, binary->op) != 0) ||
         any_child(expr, is_intricate);
}

// Beside a star there may only be columns.
bool is_plain_projection(const std::vector<SelectColumn>& items) {
  if (std::ranges::none_of(items, is_wildcard)) return !any_child(items, is_intricate);
  return !any_child(items, [](const Expr& expr) { return !is_name(expr); });
}

bool only_filters_and_projects(const SelectStmt& select) {
  return select.where_clause && !has_inverted_operator(*select.where_clause) && can_run_in_pieces(select) &&
         is_plain_projection(select.columns);
}

}  // namespace

bool select_is_covering(const SelectStmt& select, const TableSchema& table, const AccessPath& path) {
  if (path.kind != AccessPath::IndexScan || path.index->predicate || !only_filters_and_projects(select) ||
      std::ranges::any_of(table.columns, &TableColumn::is_virtual))
    return false;
  const auto is_covered = [&](ColumnPosition column) {
    return table.is_key_column(column) ||
           std::ranges::count(path.index->keys, IndexKey(KeyColumn{column, Collation::Binary})) != 0;
  };
  const auto reads_more = [&](const Expr& expr) {
    return !std::ranges::all_of(expr_column_positions(expr, table), is_covered);
  };
  if (has_wildcard(select) && !std::ranges::all_of(table.columns, is_covered, &TableColumn::position))
    return false;
  return !any_child(select, reads_more);
}

}  // namespace vorlane
