#include "sql/executor/window/select_windows.h"

#include <algorithm>

#include "sql/executor/window/group_first.h"
#include "sql/executor/window/windows.h"
#include "sql/planner/output_columns.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

// Calls visit(expr) for each window call that is to run before the expression can be evaluated.
template <class Node, class Visit>
void for_each_window_call(Node& expr, const Visit& visit) {
  if (!expr_contains_window_function(expr)) return;
  if (expr.kind() == ExprKind::WindowFunction) return visit(expr);
  for_each_child(expr, [&](Node& child) { for_each_window_call(child, visit); });
}

// What is left of the block when its rows are ready for the window functions. The columns keep the names that
// they have as written, and what ORDER BY finds among them is not computed again.
SelectStmt after_grouping(const SelectStmt& select) {
  SelectStmt rest;
  rest.columns = select.columns;
  for (SelectColumn& column : rest.columns)
    if (column.kind == SelectColumn::Expression) column.alias = output_name(column);
  rest.distinct = select.distinct;
  rest.order_by = select.order_by;
  for (OrderByItem& item : rest.order_by)
    if (item.output_name || item.output_ordinal) item.expr = Expr();
  rest.limit = select.limit;
  rest.offset = select.offset;
  return rest;
}

}  // namespace

size_t count_window_calls(const SelectStmt& select) {
  size_t count = 0;
  for (const SelectColumn& column : select.columns)
    for_each_window_call(column.expr, [&](const Expr&) { ++count; });
  return count;
}

Relation select_windows(std::vector<Row> rows, const SelectBlock& block) {
  SelectStmt rest = after_grouping(block.select);
  size_t row_width = block.row_width;
  if (auto grouped = group_first(rows, block, rest)) {
    rows = std::move(grouped->rows);
    row_width = grouped->row_width;
  }
  Windows windows(row_width, count_window_calls(rest), block.evaluate);
  for (SelectColumn& column : rest.columns)
    for_each_window_call(column.expr, [&](Expr& expr) {
      const PlannedWindow& planned = windows.add(*expr.as<WindowFunctionExpr>()->call);
      expr = InputRefExpr{planned.result, planned.collation};
    });
  windows.run(rows);
  return SelectBlock(rest, block.columns, block.evaluate, windows.row_width())
      .run(as_batches(all_at_once(rows)));
}

}  // namespace vorlane
