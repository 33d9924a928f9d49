#include "sql/executor/window/select_windows.h"

#include <algorithm>

#include "sql/executor/window/group_first.h"
#include "sql/executor/window/window_results.h"
#include "sql/parser/walk.h"
#include "sql/planner/expr_props.h"
#include "sql/planner/output_columns.h"

namespace vorlane {
namespace {

// Moves the window calls out of an expression. In the place of the call number k stays the position
// `first + k` of the row, where its result will be.
void take_window_calls(Expr& expr, std::vector<PlannedWindow>& calls, size_t first,
                       const RowEvaluator& evaluate) {
  if (!expr_contains_window_function(expr)) return;
  if (const auto* window = expr.as<WindowFunctionExpr>()) {
    calls.emplace_back(*window->call, evaluate);
    expr = InputRefExpr{static_cast<uint32_t>(first + calls.size() - 1), calls.back().collation};
    return;
  }
  for_each_child(expr, [&](Expr& child) { take_window_calls(child, calls, first, evaluate); });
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

bool has_window_call(const SelectStmt& select) {
  return std::ranges::any_of(select.columns, expr_contains_window_function, &SelectColumn::expr);
}

Relation select_windows(std::vector<Row> rows, const SelectRowsContext& context,
                        const RowEvaluator& evaluate) {
  SelectStmt rest = after_grouping(context.select);
  size_t row_width = context.row_width;
  if (auto grouped = group_first(rows, context, rest, evaluate)) {
    rows = std::move(grouped->rows);
    row_width = grouped->row_width;
  }
  std::vector<PlannedWindow> calls;
  for (SelectColumn& column : rest.columns) take_window_calls(column.expr, calls, row_width, evaluate);
  append_window_results(rows, row_width, calls, evaluate);
  return process_select_rows(std::move(rows), {.select = rest,
                                               .statement = context.statement,
                                               .source_columns = context.source_columns,
                                               .row_width = row_width + calls.size(),
                                               .slots = context.slots,
                                               .where_applied = true,
                                               .scope = &evaluate.scope});
}

}  // namespace vorlane
