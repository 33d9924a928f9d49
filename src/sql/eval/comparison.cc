#include "sql/eval/comparison.h"

#include "sql/eval/bind_names.h"
#include "sql/eval/operators.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"

namespace vorlane {
namespace {

const Expr& without_casts(const Expr& expr) {
  const Expr* inner = &expr;
  while (const auto* cast = inner->as<CastExpr>()) inner = &*cast->operand;
  return *inner;
}

// Whether an expression brings a column's collation along, outside of the scope.
bool carries_collation(const Expr& expr) {
  const Expr& inner = without_casts(expr);
  if (inner.as<BoundColumnExpr>() || is_outer_value(inner)) return true;
  const auto* input = inner.as<InputRefExpr>();
  return input != nullptr && input->collation.has_value();
}

// A subquery's own clauses say nothing about the comparison around it, nor does the filter of an aggregate.
bool find_explicit(const Expr& expr, std::optional<Collation>& found) {
  if (const auto* collate = expr.as<CollateExpr>()) {
    found = collate->collation;
    return true;
  }
  const auto find_below = [&](const Expr& child) { return find_explicit(child, found); };
  if (const auto* function = expr.as<FunctionExpr>()) return any_child(function->call->args, find_below);
  if (const auto* window = expr.as<WindowFunctionExpr>()) return any_child(window->call->args, find_below);
  return any_child(expr, find_below);
}

std::optional<Collation> collation_at(uint32_t position, const ColumnScope& scope) {
  if (position >= ColumnScope::kAmbiguous) return std::nullopt;
  return scope.collation_of(position);
}

}  // namespace

std::optional<Collation> explicit_collation(const Expr& expr) {
  std::optional<Collation> found;
  find_explicit(expr, found);
  return found;
}

std::optional<Collation> implicit_collation(const Expr& expr, const ColumnScope& scope) {
  if (const auto* bound = expr.as<BoundColumnExpr>()) return bound->collation;
  if (const auto* parameter = expr.as<ParameterExpr>()) return parameter->collation;
  if (const auto* input = expr.as<InputRefExpr>()) return input->collation;
  if (is_name(expr)) return collation_at(named_position(expr, scope, {}), scope);
  if (const auto* cast = expr.as<CastExpr>()) {
    check_stack();
    const auto inner = implicit_collation(*cast->operand, scope);
    const bool lost = inner == Collation::IntervalLength && cast->data_type.tag != ValueTag::Interval;
    return lost ? std::nullopt : inner;
  }
  return std::nullopt;
}

std::optional<Collation> effective_collation(const Expr& expr, const ColumnScope& scope) {
  const auto collation = explicit_collation(expr);
  return collation ? collation : implicit_collation(expr, scope);
}

Collation resolve_comparison_collation(const Expr& left, const Expr& right, const ColumnScope& scope) {
  std::optional<Collation> collation = explicit_collation(left);
  if (!collation) collation = explicit_collation(right);
  if (!collation) {
    if (!scope.has_non_binary_collation() && !carries_collation(left) && !carries_collation(right))
      return Collation::Binary;
    collation = implicit_collation(left, scope);
    if (!collation) collation = implicit_collation(right, scope);
  }
  const bool counts = collation == Collation::NoCase || collation == Collation::Rtrim;
  return counts ? *collation : Collation::Binary;
}

Value eval_binary_collated(const Value& left, BinOp op, const Value& right, Collation collation,
                           const StatementContext& context) {
  if (collation != Collation::Binary && is_comparison(op) && left.tag() == ValueTag::Text &&
      right.tag() == ValueTag::Text)
    return Value::boolean(
        ordering_satisfies(op, compare_text_collated(collation, left.as_text(), right.as_text())));
  return eval_binary_op(left, op, right, context);
}

bool eval_equals_collated(const Value& left, const Value& right, Collation collation) {
  static const StatementContext kNoStatement;  // no rule of `=` looks at it
  const Value equal = eval_binary_collated(left, BinOp::Eq, right, collation, kNoStatement);
  return equal.tag() == ValueTag::Boolean && equal.as_boolean();
}

}  // namespace vorlane
