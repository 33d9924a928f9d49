#include "sql/executor/window/select_windows.h"

#include "sql/executor/aggregate/group_rows.h"
#include "sql/executor/window/windows.h"
#include "sql/planner/output_columns.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

// Calls visit(expr) for each window call that is to run before the expression can be evaluated.
template <class Visit>
void for_each_window_call(Expr& expr, const Visit& visit) {
  if (!expr_contains_window_function(expr)) return;
  if (expr.kind() == ExprKind::WindowFunction) return visit(expr);
  for_each_child(expr, [&](Expr& child) { for_each_window_call(child, visit); });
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

// `rest` is the block for rows of this width.
void run_windows(const BatchProducer& produce, size_t row_width, SelectStmt& rest, const SelectBlock& block,
                 const BatchSink& sink) {
  Windows windows(row_width, block.evaluate);
  for (SelectColumn& column : rest.columns)
    for_each_window_call(column.expr, [&](Expr& expr) {
      const PlannedWindow& planned = windows.add(*expr.as<WindowFunctionExpr>()->call);
      expr = InputRefExpr{planned.result, planned.collation};
    });
  const ColumnRows rows = windows.run(produce);
  SelectBlock(rest, block.columns, block.evaluate, rows.width()).run(batches_of(rows), sink);
}

}  // namespace

void select_windows(const BatchProducer& produce, const SelectBlock& block, const BatchSink& sink) {
  SelectStmt rest = after_grouping(block.select);
  const RowEvaluator& evaluate = block.evaluate;
  const auto groups = plan_groups_before_windows(
      block.select, rest, {evaluate.scope, SuppliedRows::of(evaluate.context), block.row_width});
  if (!groups) return run_windows(produce, block.row_width, rest, block, sink);
  const auto group_rows = [&](const BatchSink& rows) { GroupRows(*groups, evaluate).run(produce, rows); };
  run_windows(group_rows, groups->width(), rest, block, sink);
}

}  // namespace vorlane
