#include "sql/planner/fold_constants.h"

#include "sql/parser/walk.h"
#include "sql/planner/expr_props.h"

namespace vorlane {
namespace {

bool is_no_literal(const Expr& expr) { return expr.kind() != ExprKind::Literal; }

}  // namespace

void fold_constants(Expr& expr, const StatementContext& statement) {
  if (expr.kind() == ExprKind::Literal) return;
  for_each_child(expr, [&](Expr& child) { fold_constants(child, statement); });

  // These mean more than their value: a collation, a type.
  const bool says_more = expr.kind() == ExprKind::Collate || expr.kind() == ExprKind::BoundColumn ||
                         expr.kind() == ExprKind::TypedNullRecord;
  if (says_more || any_child(expr, is_no_literal) || !expr_is_constant(expr)) return;
  if (auto value = try_constant(expr, statement)) expr = LiteralExpr{*std::move(value)};
}

}  // namespace vorlane
