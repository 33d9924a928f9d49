#include "sql/planner/block_plan.h"

#include <algorithm>

#include "sql/eval/comparison.h"
#include "sql/eval/eval.h"
#include "sql/planner/output_columns.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

BlockPlan::Kind kind_of(const SelectStmt& select) {
  if (any_child(select.columns, expr_contains_window_function)) return BlockPlan::Windows;
  return is_grouped(select) ? BlockPlan::Groups : BlockPlan::Rows;
}

bool is_wildcard(const SelectColumn& item) { return item.kind != SelectColumn::Expression; }

// A wildcard is refused as soon as there is a group. Until then it is one column, named as it is written.
std::vector<SourceColumn> columns_as_written(const std::vector<SelectColumn>& items) {
  constexpr const char* kWildcards[] = {"*", "old.*", "new.*"};
  std::vector<SourceColumn> columns;
  for (const SelectColumn& item : items)
    columns.push_back({is_wildcard(item) ? kWildcards[item.kind] : output_name(item)});
  return columns;
}

// Leaves of each window call only how its result compares: as its first argument.
void reduce_window_calls(Expr& expr, const ColumnScope& scope) {
  if (!expr_contains_window_function(expr)) return;
  const auto* window = expr.as<WindowFunctionExpr>();
  if (window == nullptr) return for_each_child(expr, [&](Expr& child) { reduce_window_calls(child, scope); });
  const std::vector<Expr>& arguments = window->call->args;
  const auto collation = arguments.empty() ? std::nullopt : effective_collation(arguments[0], scope);
  expr = InputRefExpr{0, collation.value_or(Collation::Binary)};
}

void append_columns(std::vector<Expr>& exprs, size_t count) {
  for (uint32_t position = 0; position < count; ++position) exprs.push_back(InputRefExpr{position});
}

Expr bound(Expr expr, const ColumnScope& scope, SuppliedRows supplied) {
  bind_names(expr, scope, supplied);
  return expr;
}

}  // namespace

bool is_grouped(const SelectStmt& select) {
  return !select.group_by.empty() || select.having || any_child(select.columns, expr_contains_aggregate) ||
         any_child(select.order_by, expr_contains_aggregate);
}

BlockPlan::BlockPlan(const SelectStmt& select, const std::vector<SourceColumn>& columns,
                     const ColumnScope& scope, SuppliedRows supplied, size_t row_width)
    : select(select),
      columns(columns),
      row_width(row_width),
      kind(kind_of(select)),
      output(output_columns(select.columns, columns, scope)),
      order(select.order_by, output, scope) {
  if (kind == Rows) plan_rows(scope, supplied);
  if (kind == Groups) plan_groups(scope, supplied);
  if (kind == Windows) collate_window_results(scope);
}

void BlockPlan::collate_window_results(const ColumnScope& scope) {
  size_t position = 0;
  for (SelectColumn item : select.columns) {
    if (expr_contains_window_function(item.expr)) {
      reduce_window_calls(item.expr, scope);
      output[position].collation = effective_collation(item.expr, scope).value_or(Collation::Binary);
    }
    position += is_wildcard(item) ? columns.size() : 1;
  }
}

void BlockPlan::plan_rows(const ColumnScope& scope, SuppliedRows supplied) {
  items.reserve(output.size());
  for (const SelectColumn& item : select.columns) {
    if (is_wildcard(item))
      append_columns(items, columns.size());
    else
      items.push_back(bound(item.expr, scope, supplied));
  }
  std::vector<Expr> order_by;
  for (size_t i = 0; i < order.keys.size(); ++i)
    order_by.push_back(order.outputs[i] ? Expr() : bound(select.order_by[i].expr, scope, supplied));
  plan_comparing(std::move(order_by));
}

void BlockPlan::plan_groups(const ColumnScope& scope, SuppliedRows supplied) {
  GroupedBlock block = plan_grouped_block(select, output, {scope, supplied, row_width});
  groups = std::move(block.groups);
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
    append_columns(compared, row_width);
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
