#include "sql/executor/select/source_filter.h"

#include <algorithm>
#include <vector>

#include "base/ordered_set.h"
#include "sql/eval/bind_names.h"
#include "sql/eval/comparison.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/planner/replace_columns.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

// Whether nobody notices that a join gets fewer rows on its left side, but for the rows that it makes.
bool passes_unnoticed(const JoinPlan::Source& source) {
  return passes_left_rows(source.type) && source.kind != JoinItem::Lateral &&
         std::ranges::all_of(source.on, &JoinCondition::is_safe);
}

uint32_t source_of(uint32_t column, const JoinPlan& plan) {
  const auto behind = std::ranges::upper_bound(plan.sources, column, {}, &JoinPlan::Source::first_column);
  return static_cast<uint32_t>(behind - plan.sources.begin()) - 1;
}

// From what a subquery gives for the rows of one source to those of a table that have it in this column.
std::optional<JoinPlan::Link> find_link(const Expr& side, const Expr& key,
                                        std::span<const uint32_t> key_columns, const JoinPlan& plan) {
  const auto column = plain_column(side);
  if (!column || !key.as<InputRefExpr>() || plain_column(key) ||
      effective_collation(side, {}) != Collation::Binary)
    return std::nullopt;
  const uint32_t to = source_of(*column, plan), from = source_of(key_columns.front(), plan);
  if (to == from || source_of(key_columns.back(), plan) != from || plan.sources[to].table == nullptr ||
      !passes_right_rows(plan.sources[to].type) || !passes_right_rows(plan.sources[from].type))
    return std::nullopt;
  return JoinPlan::Link{to, *column - plan.sources[to].first_column, from, key};
}

// Whether the joins may leave out what WHERE refuses: all of it has subqueries.
bool may_leave_out(const PreparedSelect& prepared, const JoinPlan& plan) {
  const std::optional<Expr>& where = prepared.select.where_clause;
  const auto varies = [](const auto& slot) { return slot->varies; };
  return where && reads_slot(*where) && !any_expr(*where, is_volatile) && !prepared.plain_condition &&
         std::ranges::none_of(prepared.slots, varies) && std::ranges::all_of(plan.sources, passes_unnoticed);
}

}  // namespace

std::optional<uint32_t> find_filtered_source(const PreparedSelect& prepared, const JoinPlan& plan,
                                             SuppliedRows supplied) {
  if (!may_leave_out(prepared, plan)) return std::nullopt;
  const std::optional<Expr>& where = prepared.select.where_clause;
  std::vector<uint32_t> columns = prepared.slot_columns(*where);
  any_expr(*where, [&](const Expr& expr) {
    const uint32_t column = named_position(expr, plan.scope, supplied);
    if (column < plan.output.size()) columns.push_back(column);
    return false;
  });
  std::optional<uint32_t> only;
  for (const uint32_t column : columns) {
    const uint32_t source = source_of(plan.output[column], plan);
    if (source != only.value_or(source)) return std::nullopt;
    only = source;
  }
  return only && passes_right_rows(plan.sources[*only].type) ? only : std::nullopt;
}

std::optional<LaterEquality> find_later_equality(const PreparedSelect& prepared, const JoinPlan& plan,
                                                 SuppliedRows supplied) {
  if (!may_leave_out(prepared, plan)) return std::nullopt;
  const Expr& where = *prepared.select.where_clause;
  LaterEquality later{where, prepared.slot_columns(where), &plan.output};
  const auto* equality = later.expr.as<BinaryExpr>();
  if (equality == nullptr || equality->op != BinOp::Eq || later.slot_columns.empty()) return std::nullopt;
  bind_names(later.expr, plan.scope, supplied);
  for (uint32_t& column : later.slot_columns) column = plan.output[column];
  make_ordered_set(later.slot_columns);
  later.columns = later.slot_columns;
  replace_columns(later.expr, [&](const InputRefExpr& column) {
    if (column.index >= kFirstInputSlot) return column;
    later.columns.push_back(plan.output[column.index]);
    return InputRefExpr{later.columns.back(), column.collation};
  });
  for (const auto& [side, key] :
       {std::pair(&equality->left, &equality->right), std::pair(&equality->right, &equality->left)})
    if (auto link = find_link(**side, **key, later.slot_columns, plan)) later.links = {*std::move(link)};
  return later;
}

}  // namespace vorlane
