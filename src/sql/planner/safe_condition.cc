#include "sql/planner/safe_condition.h"

#include <utility>

#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"

namespace vorlane {
namespace {

using Types = std::span<const ValueTag>;

// Far below what LIKE refuses.
constexpr size_t kShortPattern = 1000;

bool is_column_of(ValueTag type, const Expr& expr, Types types) {
  const auto* column = expr.as<InputRefExpr>();
  return column != nullptr && column->index < types.size() && types[column->index] == type;
}

const Value* literal_of(ValueTag type, const Expr& expr) {
  const auto* literal = expr.as<LiteralExpr>();
  return literal != nullptr && literal->value.tag() == type ? &literal->value : nullptr;
}

bool is_safe_division(const BinaryExpr& division, Types types) {
  const Value* divisor = literal_of(ValueTag::Integer, *division.right);
  return (division.op == BinOp::Div || division.op == BinOp::Mod) && divisor != nullptr &&
         divisor->as_integer() > 0 && is_column_of(ValueTag::Integer, *division.left, types);
}

bool is_safe_call(const FunctionCall& call, Types types) {
  return (call.name.view() == "LOWER" || call.name.view() == "UPPER") && call.args.size() == 1 &&
         !call.distinct && !call.filter && is_column_of(ValueTag::Text, call.args.front(), types);
}

bool is_safe_like(const LikeExpr& like, Types types) {
  const Value* pattern = literal_of(ValueTag::Text, *like.pattern);
  return !like.escape && pattern != nullptr && pattern->as_text().size() <= kShortPattern &&
         is_column_of(ValueTag::Text, *like.operand, types);
}

bool is_operand(const Expr& expr, Types types) {
  check_stack();
  switch (expr.kind()) {
    case ExprKind::Column:
    case ExprKind::QualifiedColumn:
    case ExprKind::Literal:
    case ExprKind::BoundColumn:
    case ExprKind::Parameter:
      return true;
    case ExprKind::Collate:
      return is_operand(*expr.as<CollateExpr>()->operand, types);
    case ExprKind::InputRef:
      return expr.as<InputRefExpr>()->index < types.size();
    case ExprKind::Binary:
      return is_safe_division(*expr.as<BinaryExpr>(), types);
    case ExprKind::Function:
      return is_safe_call(*expr.as<FunctionExpr>()->call, types);
    default:
      return false;
  }
}

}  // namespace

bool is_safe_condition(const Expr& expr, Types types) {
  check_stack();
  const auto unsafe = [&](const Expr& child) { return !is_safe_condition(child, types); };
  const auto complex = [&](const Expr& child) { return !is_operand(child, types); };
  if (const auto* binary = expr.as<BinaryExpr>()) {
    if (binary->op == BinOp::And || binary->op == BinOp::Or) return !any_child(expr, unsafe);
    return is_comparison(binary->op) && !any_child(expr, complex);
  }
  if (const auto* unary = expr.as<UnaryExpr>())
    return unary->op == UnOp::Not && is_safe_condition(*unary->operand, types);
  switch (expr.kind()) {
    case ExprKind::IsNull:
    case ExprKind::IsNotNull:
    case ExprKind::IsDistinctFrom:
    case ExprKind::Between:
    case ExprKind::InList:
    case ExprKind::InSet:
      return !any_child(expr, complex);
    case ExprKind::Like:
      return is_safe_like(*expr.as<LikeExpr>(), types);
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
