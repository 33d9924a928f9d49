#include "sql/planner/block_plan.h"

#include <algorithm>
#include <utility>

#include "sql/eval/comparison.h"
#include "sql/eval/eval.h"
#include "sql/planner/output_columns.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

// A wildcard is refused as soon as there is a group. Until then it is one column, named as it is written.
std::vector<SourceColumn> columns_as_written(const std::vector<SelectColumn>& items) {
  constexpr const char* kWildcards[] = {"*", "old.*", "new.*"};
  std::vector<SourceColumn> columns;
  for (const SelectColumn& item : items)
    columns.push_back({is_wildcard(item) ? kWildcards[item.kind] : output_name(item)});
  return columns;
}

void append_columns(std::vector<Expr>& exprs, size_t count) {
  for (uint32_t position = 0; position < count; ++position) exprs.push_back(InputRefExpr{position});
}

}  // namespace

bool is_grouped(const SelectStmt& select) {
  return !select.group_by.empty() || select.having || any_child(select.columns, expr_contains_aggregate) ||
         any_child(select.order_by, expr_contains_aggregate);
}

BlockPlan::BlockPlan(const SelectStmt& select, const std::vector<SourceColumn>& columns,
                     const ColumnScope& scope, SuppliedRows supplied, size_t row_width)
    : select(select),
      output(output_columns(select.columns, columns, scope)),
      order(select.order_by, output, scope),
      width(row_width) {
  const GroupSource source{scope, supplied, row_width};
  if (any_child(select.columns, expr_contains_window_function))
    plan_windows(columns, source);
  else if (is_grouped(select))
    plan_groups(source);
  else
    plan_rows(select, columns.size(), source);
}

void BlockPlan::plan_rows(const SelectStmt& block, size_t wildcard_width, const GroupSource& source) {
  items.reserve(output.size());
  for (const SelectColumn& item : block.columns) {
    if (is_wildcard(item))
      append_columns(items, wildcard_width);
    else
      items.push_back(source.bind(item.expr));
  }
  std::vector<Expr> order_by;
  for (size_t i = 0; i < order.keys.size(); ++i)
    order_by.push_back(order.outputs[i] ? Expr() : source.bind(block.order_by[i].expr));
  plan_comparing(std::move(order_by));
}

void BlockPlan::plan_windows(const std::vector<SourceColumn>& columns, const GroupSource& source) {
  SelectStmt rest{.columns = select.columns, .order_by = select.order_by};
  // What ORDER BY finds in the select list is not computed again.
  for (size_t i = 0; i < order.keys.size(); ++i)
    if (order.outputs[i]) rest.order_by[i].expr = Expr();
  groups = plan_groups_before_windows(select, rest, source);
  if (groups) width = groups->width();
  for (SelectColumn& item : rest.columns) take_window_calls(item.expr, source.scope);

  // Results of calls bring their collations along.
  const std::vector<SourceColumn> with_results = output_columns(rest.columns, columns, source.scope);
  for (size_t i = 0; i < output.size(); ++i) output[i].collation = with_results[i].collation;
  order = OrderKeys(rest.order_by, output, source.scope);
  plan_rows(rest, columns.size(), source);
}

// Leaves in the place of each the column of its result.
void BlockPlan::take_window_calls(Expr& expr, const ColumnScope& scope) {
  auto* const window = expr.as<WindowFunctionExpr>();
  if (window == nullptr) return for_each_child(expr, [&](Expr& child) { take_window_calls(child, scope); });
  const std::vector<Expr>& args = window->call->args;
  const Collation collation =
      args.empty() ? Collation::Binary : effective_collation(args[0], scope).value_or(Collation::Binary);
  windows.push_back({std::move(*window->call), collation});
  expr = InputRefExpr{static_cast<uint32_t>(width++), collation};
}

void BlockPlan::plan_groups(const GroupSource& source) {
  GroupedBlock block = plan_grouped_block(select, output, source);
  groups = std::move(block.groups);
  width = groups->width();
  items = std::move(block.items);
  if (groups->has_wildcard)
    output = columns_as_written(select.columns);
  else
    plan_comparing(std::move(block.order_by));
}

// `order_by` has what each key reads, unless it names an output column.
void BlockPlan::plan_comparing(std::vector<Expr> order_by) {
  if (!select.distinct && order_by.empty()) return;
  // Items that only name columns cost nothing, and spare the sort the others.
  projects_first =
      select.distinct ||
      std::ranges::any_of(order.outputs, [](const auto& named) { return named.has_value(); }) ||
      std::ranges::all_of(items, [](const Expr& item) { return plain_column(item).has_value(); });
  if (projects_first)
    compared = items;
  else
    append_columns(compared, width);
  for (size_t i = 0; i < order.keys.size(); ++i) {
    const uint32_t column = order.outputs[i] ? *order.outputs[i] : compared_column(std::move(order_by[i]));
    sort_by.push_back({column, order.keys[i]});
  }
}

// Only a column is not worked out twice: anything else may come out differently the next time.
uint32_t BlockPlan::compared_column(Expr bound) {
  if (auto* collate = bound.as<CollateExpr>()) return compared_column(std::move(*collate->operand));
  if (const auto column = plain_column(bound))
    if (const auto known = std::ranges::find(compared, column, plain_column); known != compared.end())
      return static_cast<uint32_t>(known - compared.begin());
  compared.push_back(std::move(bound));
  return static_cast<uint32_t>(compared.size() - 1);
}

}  // namespace vorlane
