#include "sql/planner/group_plan.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "sql/eval/comparison.h"
#include "sql/eval/eval.h"
#include "sql/planner/output_columns.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/refuse.h"

namespace vorlane {
namespace {

bool is_aggregate_call(const Expr& expr) {
  const auto* function = expr.as<FunctionExpr>();
  return expr.as<CountStarExpr>() != nullptr ||
         (function != nullptr && is_aggregate_function(function->call->name, function->call->args.size()));
}

bool has_unknown_column(const Expr& expr, const GroupSource& source) {
  if (!is_name(expr))
    return any_child(expr, [&](const Expr& child) { return has_unknown_column(child, source); });
  return !source.supplied.have(expr) &&
         named_position(expr, source.scope, source.supplied) == ColumnScope::kMissing;
}

const Expr& select_item(std::span<const SelectColumn> columns, int64_t position) {
  if (position < 1 || position > static_cast<int64_t>(columns.size()))
    throw invalid_value(fmt::format("GROUP BY position {} out of range", position));
  const SelectColumn& column = columns[position - 1];
  if (column.kind != SelectColumn::Expression) refuse("GROUP BY position references SELECT *");
  return column.expr;
}

// Makes a plan of the expressions that it is given, in the order in which their calls count.
class GroupPlanner {
 public:
  explicit GroupPlanner(const GroupSource& source) : source_(source), is_read_(source.width) {
    plan_.source_width = source.width;
  }

  // Leaves in the place of each aggregate call its column in the rows of the groups. Calls in subqueries stay
  // where they are.
  void take_calls(Expr& expr) {
    if (!is_aggregate_call(expr)) {
      note_read(expr);
      return for_each_child(expr, [&](Expr& child) { take_calls(child); });
    }
    const InputRefExpr result{static_cast<uint32_t>(source_.width + plan_.calls.size()), collation_of(expr)};
    plan_.calls.push_back(source_.bind(std::exchange(expr, result)));
  }

  Expr over_groups(Expr expr) {
    take_calls(expr);
    return source_.bind(std::move(expr));
  }

  // The calls that are taken from now on do not count for a group that it drops.
  void set_having(Expr condition) {
    plan_.having = over_groups(std::move(condition));
    plan_.calls_for_all = plan_.calls.size();
  }
  void set_having_over_output(Expr condition, const std::vector<SourceColumn>& output) {
    bind_names(condition, plan_.having_scope.emplace(scope_of(output)), source_.supplied);
    plan_.having = std::move(condition);
    plan_.calls_for_all = plan_.calls.size();
  }

  bool has_calls() const noexcept { return !plan_.calls.empty(); }

  GroupPlan finish(const SelectStmt& select) && {
    for (const Expr& item : select.group_by) {
      plan_.keys.push_back(source_.bind(resolve_group_key(item, select.columns, source_.scope)));
      plan_.collations.push_back(collation_of(plan_.keys.back()));
    }
    for (uint32_t column = 0; column < source_.width; ++column)
      if (is_read_[column]) plan_.read_columns.push_back(column);
    if (!plan_.having) plan_.calls_for_all = plan_.calls.size();
    plan_.has_wildcard = has_wildcard(select);
    return std::move(plan_);
  }

 private:
  Collation collation_of(const Expr& expr) const {
    return effective_collation(expr, source_.scope).value_or(Collation::Binary);
  }

  // A slot may read any column.
  void note_read(const Expr& expr) {
    const auto* input = expr.as<InputRefExpr>();
    const uint32_t column =
        input != nullptr ? input->index : named_position(expr, source_.scope, source_.supplied);
    if (column < source_.width)
      is_read_[column] = true;
    else if (input != nullptr)
      is_read_.assign(source_.width, true);
  }

  const GroupSource& source_;
  std::vector<bool> is_read_;
  GroupPlan plan_;
};

// Moves the items that compute something into the plan, and leaves their columns.
void move_computed_items(std::vector<Expr>& items, GroupPlan& plan) {
  for (Expr& item : items) {
    if (plain_column(item) && !plan.having_scope) continue;
    const InputRefExpr column{static_cast<uint32_t>(plan.width())};
    plan.items.push_back(std::exchange(item, column));
  }
}

}  // namespace

const Expr& resolve_group_key(const Expr& item, std::span<const SelectColumn> columns,
                              const ColumnScope& scope) {
  const auto* literal = item.as<LiteralExpr>();
  if (literal != nullptr && literal->value.tag() == ValueTag::Integer)
    return select_item(columns, literal->value.as_integer());
  const auto* name = item.as<ColumnExpr>();
  if (name == nullptr || scope.find(name->name) < ColumnScope::kAmbiguous) return item;
  const Expr* named = find_by_alias(columns, name->name);
  return named != nullptr ? *named : item;
}

GroupedBlock plan_grouped_block(const SelectStmt& select, const std::vector<SourceColumn>& output,
                                const GroupSource& source) {
  GroupPlanner planner(source);
  GroupedBlock block;
  if (!has_wildcard(select)) {
    const bool having_reads_output = select.having && has_unknown_column(*select.having, source);
    if (select.having && !having_reads_output) planner.set_having(*select.having);
    for (const SelectColumn& item : select.columns) block.items.push_back(planner.over_groups(item.expr));
    if (having_reads_output) planner.set_having_over_output(*select.having, output);
    for (const OrderByItem& item : select.order_by)
      block.order_by.push_back(item.output_name || item.output_ordinal ? Expr()
                                                                       : planner.over_groups(item.expr));
  }
  block.groups = std::move(planner).finish(select);
  move_computed_items(block.items, block.groups);
  return block;
}

std::optional<GroupPlan> plan_groups_before_windows(const SelectStmt& select, SelectStmt& rest,
                                                    const GroupSource& source) {
  GroupPlanner planner(source);
  if (select.having) {
    Expr having = *select.having;
    expand_aliases(having, select.columns, source.scope);
    planner.set_having(std::move(having));
  }
  for (SelectColumn& column : rest.columns) planner.take_calls(column.expr);
  for (OrderByItem& item : rest.order_by) planner.take_calls(item.expr);
  if (!planner.has_calls() && select.group_by.empty() && !select.having) return std::nullopt;

  if (has_wildcard(select)) refuse("SELECT * with GROUP BY");
  GroupPlan plan = std::move(planner).finish(select);
  if (std::ranges::any_of(plan.keys, expr_contains_window_function)) refuse("window functions in GROUP BY");
  return plan;
}

}  // namespace vorlane
