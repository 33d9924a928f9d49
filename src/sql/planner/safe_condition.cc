#include "sql/planner/safe_condition.h"

#include <utility>

#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"

namespace vorlane {
namespace {

bool is_operand(const Expr& expr) {
  check_stack();
  switch (expr.kind()) {
    case ExprKind::Column:
    case ExprKind::QualifiedColumn:
    case ExprKind::Literal:
    case ExprKind::BoundColumn:
    case ExprKind::Parameter:
      return true;
    case ExprKind::Collate:
      return is_operand(*expr.as<CollateExpr>()->operand);
    default:
      return false;
  }
}

}  // namespace

bool is_safe_condition(const Expr& expr) {
  check_stack();
  const auto unsafe = [](const Expr& child) { return !is_safe_condition(child); };
  const auto complex = [](const Expr& child) { return !is_operand(child); };
  if (const auto* binary = expr.as<BinaryExpr>()) {
    if (binary->op == BinOp::And || binary->op == BinOp::Or) return !any_child(expr, unsafe);
    return is_comparison(binary->op) && !any_child(expr, complex);
  }
  if (const auto* unary = expr.as<UnaryExpr>())
    return unary->op == UnOp::Not && is_safe_condition(*unary->operand);
  switch (expr.kind()) {
    case ExprKind::IsNull:
    case ExprKind::IsNotNull:
    case ExprKind::IsDistinctFrom:
    case ExprKind::Between:
    case ExprKind::InList:
    case ExprKind::InSet:
      return !any_child(expr, complex);
    default:
      return false;
  }
}

Expr conjoin(std::vector<Expr> conjuncts) {
  // AND refuses what is no truth value, and a lone condition must do the same.
  Expr joined = gives_boolean(conjuncts.front())
                    ? std::move(conjuncts.front())
                    : binary(LiteralExpr{Value::boolean(true)}, BinOp::And, std::move(conjuncts.front()));
  for (size_t i = 1; i < conjuncts.size(); ++i)
    joined = binary(std::move(joined), BinOp::And, std::move(conjuncts[i]));
  return joined;
}

}  // namespace vorlane
