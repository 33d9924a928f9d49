#include "sql/planner/safe_condition.h"

#include <utility>

#include "sql/planner/column_condition.h"
#include "sql/planner/fold_constants.h"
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

// Folding makes truth values of whole conditions.
bool is_truth_value(const Expr& expr) {
  const auto* literal = expr.as<LiteralExpr>();
  return literal != nullptr && (literal->value.is_null() || literal->value.tag() == ValueTag::Boolean);
}

// What is true wherever the condition is, and never fails. Of a condition that never fails that is the whole.
std::optional<Expr> find_safe_part(const Expr& condition, Types types) {
  check_stack();
  const auto* joined = condition.as<BinaryExpr>();
  if (joined == nullptr || (joined->op != BinOp::And && joined->op != BinOp::Or))
    return is_truth_value(condition) || is_safe_condition(condition, types) ? std::optional(condition)
                                                                            : std::nullopt;
  auto left = find_safe_part(*joined->left, types), right = find_safe_part(*joined->right, types);
  if (left && right) return binary(*std::move(left), joined->op, *std::move(right));
  if (joined->op == BinOp::Or) return std::nullopt;
  return left ? std::move(left) : std::move(right);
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

Expr as_truth_value(Expr condition) {
  if (gives_boolean(condition)) return condition;
  CaseExpr truth;
  truth.branches.push_back({std::move(condition), LiteralExpr{Value::boolean(true)}});
  return truth;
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

Expr with_safe_parts_first(Expr condition, Types types) {
  check_stack();
  auto* const joined = condition.as<BinaryExpr>();
  if (joined == nullptr || (joined->op != BinOp::And && joined->op != BinOp::Or)) return condition;
  if (joined->op == BinOp::Or) {
    joined->left = make_box<Expr>(with_safe_parts_first(std::move(*joined->left), types));
    joined->right = make_box<Expr>(with_safe_parts_first(std::move(*joined->right), types));
    return condition;
  }
  std::vector<Expr> safe, rest;
  for (const Expr* part : split_conjuncts(condition)) {
    std::optional<Expr> safe_part = find_safe_part(*part, types);
    if (safe_part != *part) rest.push_back(with_safe_parts_first(*part, types));
    if (safe_part) safe.push_back(*std::move(safe_part));
  }
  if (rest.empty()) return condition;
  if (safe.empty()) return conjoin(std::move(rest));
  CaseExpr guarded;
  guarded.branches.push_back({conjoin(std::move(safe)), conjoin(std::move(rest))});
  return guarded;
}

Expr with_safe_parts_first(Expr condition, size_t columns, const StatementContext& context) {
  const std::vector<ValueTag> types(columns);
  if (is_safe_condition(condition, types)) return condition;
  fold_lasting_constants(condition, context);
  return with_safe_parts_first(std::move(condition), types);
}

}  // namespace vorlane
