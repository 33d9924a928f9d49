#include "sql/executor/subquery/outer_keys.h"

#include <utility>

#include "sql/eval/bind_names.h"
#include "sql/planner/equalities.h"
#include "sql/planner/replace_columns.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

void replace_outer_values(Expr& expr) {
  if (!is_outer_value(expr)) return for_each_child(expr, replace_outer_values);
  const auto& value = *expr.as<ParameterExpr>();
  expr = InputRefExpr{value.number - 1, value.collation};
}

}  // namespace

JoinKeys find_outer_keys(const QueryContext& queries, std::vector<Expr> conditions,
                         const ColumnScope& scope) {
  const auto width = static_cast<uint32_t>(queries.context.parameters.size());
  std::vector<JoinCondition> bound;
  for (Expr& condition : conditions) {
    condition = with_equalities(std::move(condition));
    bind_names(condition, scope, SuppliedRows::of(queries.context));
    replace_columns(condition, [&](const InputRefExpr& column) {
      return InputRefExpr{width + column.index, column.collation};
    });
    replace_outer_values(condition);
    // A pair that one part refuses need not fail in another.
    bound.push_back({.expr = std::move(condition), .is_safe = true});
  }
  JoinStep step{.first_column = width, .end_column = width + static_cast<uint32_t>(scope.size())};
  for (const JoinCondition& condition : bound) step.conditions.push_back(&condition);
  JoinKeys keys = JoinKeys::find(step);
  keys.rest.clear();
  return keys;
}

}  // namespace vorlane
