#include "sql/planner/join_conditions.h"

#include <algorithm>
#include <span>
#include <utility>

#include "sql/planner/column_condition.h"
#include "sql/planner/fold_constants.h"
#include "sql/planner/replace_columns.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_columns.h"
#include "sql/planner/tree_keys.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {

void find_columns(Expr& expr, const ColumnScope& scope, SuppliedRows supplied) {
  if (const uint32_t position = named_position(expr, scope, supplied); position < scope.size())
    expr = InputRefExpr{position, scope.collation_of(position)};
  else
    for_each_child(expr, [&](Expr& child) { find_columns(child, scope, supplied); });
}

namespace {

// How long the values of its constants are good. Those of rows around the query are never worked out here.
Lasts lasts_with_values(const Expr& condition, SuppliedRows supplied) {
  const auto is_of_run = [supplied](const Expr& node) { return supplied.have(node); };
  const auto is_of_statement = [](const Expr& node) {
    return (node.as<ParameterExpr>() && !is_outer_value(node)) || node_reads(node, Reads::ClockForNow);
  };
  if (any_expr(condition, is_of_run)) return Lasts::OneRun;
  return any_expr(condition, is_of_statement) ? Lasts::OneStatement : Lasts::Always;
}

// What another statement has otherwise stays where it hinders nothing.
void fold(JoinDraft& draft, Expr& condition) {
  const Lasts lasts = lasts_with_values(condition, draft.supplied);
  if (lasts == Lasts::Always) return fold_constants(condition, draft.context);
  if (is_safe_condition(condition, draft.known)) return;
  const Expr written = condition;
  fold_constants(condition, draft.context);
  if (condition != written) draft.plan.lasts = std::min(draft.plan.lasts, lasts);
}

JoinCondition read_condition(JoinDraft& draft, const Expr& conjunct, const ColumnScope& scope) {
  JoinCondition condition{conjunct};
  if (!expr_has_subquery(conjunct)) {
    find_columns(condition.expr, scope, draft.supplied);
    fold(draft, condition.expr);
    condition.is_safe =
        is_safe_condition(condition.expr, draft.known) && !draft.has_unknown_name(condition.expr);
  }
  draft.find_sources(condition, scope);
  return condition;
}

// False where a name in it has no meaning. Then only the parts that say so stay: no other one may leave out
// all pairs that would report it.
bool read_on(JoinDraft& draft, uint32_t join) {
  const std::optional<Expr>& on = draft.select.joins[join - 1].on_clause;
  if (!on) return true;
  JoinPlan::Source& source = draft.plan.sources[join];
  const bool is_last = join + 1 == draft.count();
  if (!is_last) source.scope = scope_of_items(std::span(draft.plan.sources).first(join + 1));
  const std::vector<const Expr*> conjuncts = split_conjuncts(*on);
  std::vector<JoinCondition> meaningless;
  for (const Expr* conjunct : conjuncts) {
    JoinCondition& condition =
        source.on.emplace_back(read_condition(draft, *conjunct, is_last ? draft.scope : source.scope));
    if (conjuncts.size() == 1 && !condition.is_safe)
      condition.expr = as_truth_value(std::move(condition.expr));
    const bool has_subquery = expr_has_subquery(condition.expr);
    if (!has_subquery && !any_expr(condition.expr, is_name)) continue;
    if (is_last) source.scope = draft.scope;
    if (!has_subquery && draft.has_unknown_name(condition.expr)) meaningless.push_back(condition);
  }
  if (meaningless.empty()) return true;
  source.on = std::move(meaningless);
  return false;
}

}  // namespace

std::optional<std::vector<JoinCondition>> read_conditions(JoinDraft& draft) {
  bool knows_names = true;
  for (uint32_t join = 1; join < draft.count(); ++join) knows_names &= read_on(draft, join);
  if (!knows_names) return std::nullopt;
  std::vector<JoinCondition> where;
  if (draft.select.where_clause)
    for (const Expr* conjunct : split_conjuncts(*draft.select.where_clause))
      where.push_back(read_condition(draft, *conjunct, draft.scope));
  return where;
}

bool result_may_fail(const JoinDraft& draft) {
  const auto names_output = [](const OrderByItem& item) { return item.output_name || item.output_ordinal; };
  return std::ranges::any_of(draft.select.order_by, names_output) &&
         any_child(draft.select.columns, [&](const Expr& item) {
           Expr condition = IsNullExpr{boxed(item)};
           find_columns(condition, draft.scope, draft.supplied);
           return !is_safe_condition(condition, draft.known);
         });
}

}  // namespace vorlane
