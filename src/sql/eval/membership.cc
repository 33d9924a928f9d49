#include "sql/eval/membership.h"

#include <fmt/format.h>

#include "base/cancel.h"
#include "sql/eval/comparison.h"
#include "sql/value/sql_error.h"
#include "sql/value/type_mismatch.h"
#include "sql/value/value_set.h"

namespace vorlane {
namespace {

uint8_t families_of(const ValueSet& set) noexcept {
  const Column members = set.members();
  if (members.form != Column::Values) return family_of(members.type);
  uint8_t families = 0;
  for (const Value& member : std::span(members.values(), set.size())) families |= family_of(member.tag());
  return families;
}

bool scan_for(const Value& value, const ValueSet& set, Collation collation, const CancelFlag* cancel) {
  if (value.tag() == ValueTag::Boolean)  // all that it can equal
    return set.contains(value, collation, cancel) ||
           set.contains(Value::integer(value.as_integer()), collation, cancel);
  const Column members = set.members();
  CancelTicker ticker(cancel);
  for (size_t i = 0; i < set.size(); ++i) {
    ticker.tick();
    if (eval_equals_collated(value, members.at(i), collation)) return true;
  }
  return false;
}

// What IN means when no member was equal.
Value not_found(bool has_null, bool negated) { return has_null ? Value() : Value::boolean(negated); }

// The answer of ANY or ALL over the comparisons that were made.
Value combine(Quantifier quantifier, bool seen_true, bool seen_false, bool seen_null) {
  const bool any = quantifier == Quantifier::Any;
  if (any ? seen_true : seen_false) return Value::boolean(any);
  return seen_null ? Value() : Value::boolean(!any);
}

}  // namespace

uint8_t family_of(ValueTag tag) noexcept {
  switch (tag) {
    case ValueTag::Date:
      return kDateFamily;
    case ValueTag::Time:
      return kTimeFamily;
    case ValueTag::Timestamp:
      return kTimestampFamily;
    case ValueTag::Interval:
      return kIntervalFamily;
    case ValueTag::Text:
      return kTextFamily;
    case ValueTag::Integer:
      return kIntegerFamily;
    case ValueTag::Real:
      return kRealFamily;
    case ValueTag::Boolean:
      return kBooleanFamily;
    default:
      return 0;
  }
}

// The members that `=` may find equal to a value of this kind although they hash otherwise.
uint8_t convertible_families(ValueTag tag) noexcept {
  switch (tag) {
    case ValueTag::Boolean:
      return kIntegerFamily | kRealFamily;
    case ValueTag::Real:
      return kBooleanFamily;
    case ValueTag::Integer:
      return kBooleanFamily | kDateFamily | kTimeFamily | kTimestampFamily | kIntervalFamily;
    case ValueTag::Text:
      return kDateFamily | kTimeFamily | kTimestampFamily | kIntervalFamily;
    case ValueTag::Time:
      return kTextFamily | kIntegerFamily;
    case ValueTag::Interval:
      return kTextFamily | kIntegerFamily | kIntervalFamily;
    case ValueTag::Date:
      return kTimestampFamily | kTextFamily | kIntegerFamily;
    case ValueTag::Timestamp:
      return kDateFamily | kTextFamily | kIntegerFamily;
    default:
      return 0;
  }
}

bool must_scan(ValueTag tag, const InSetExpr& set) noexcept {
  return (convertible_families(tag) & ~family_of(tag) & set.families) != 0;
}

InSetExpr make_in_set(Expr operand, std::shared_ptr<const ValueSet> values, bool negated,
                      Collation collation) {
  const uint8_t families = families_of(*values);
  const bool has_null = values->has_null();
  return {boxed(std::move(operand)), std::move(values), families, has_null, negated, collation};
}

Value eval_in_list(const InListExpr& expr, const EvalContext& context) {
  const Value value = eval_expr(*expr.operand, context);
  if (expr.list.empty()) return Value::boolean(expr.negated);
  if (value.is_null()) return Value();
  bool has_null = false;
  for (const Expr& member : expr.list) {
    const Value candidate = eval_expr(member, context);
    if (candidate.is_null())
      has_null = true;
    else if (eval_equals_collated(value, candidate,
                                  resolve_comparison_collation(*expr.operand, member, context.scope)))
      return Value::boolean(!expr.negated);
  }
  return not_found(has_null, expr.negated);
}

Collation set_collation(const InSetExpr& set, const ColumnScope& scope) {
  const Collation collation = effective_collation(*set.operand, scope).value_or(set.collation);
  const bool counts = collation == Collation::NoCase || collation == Collation::Rtrim;
  return counts ? collation : Collation::Binary;
}

Value eval_in_set(const InSetExpr& expr, const EvalContext& context) {
  return look_up_in_set(eval_expr(*expr.operand, context), expr, set_collation(expr, context.scope),
                        context.statement.cancel);
}

Value look_up_in_set(const Value& value, const InSetExpr& expr, Collation collation,
                     const CancelFlag* cancel) {
  const ValueSet& set = *expr.values;
  if (set.size() == 0 && !expr.has_null) return Value::boolean(expr.negated);
  if (value.is_null()) return Value();
  const bool found = must_scan(value.tag(), expr) ? scan_for(value, set, collation, cancel)
                                                  : set.contains(value, collation, cancel);
  return found ? Value::boolean(!expr.negated) : not_found(expr.has_null, expr.negated);
}

Value eval_quantified(const QuantifiedExpr& expr, const EvalContext& context) {
  if (!is_comparison(expr.op))
    throw SqlError(SqlError::Unsupported,
                   fmt::format("ANY/ALL comparison op {}", operator_debug_name(expr.op)));
  const Value left = eval_expr(*expr.left, context);
  const auto* right = std::get_if<Box<Expr>>(&expr.right);
  if (right == nullptr)
    throw SqlError(SqlError::Unsupported, "ANY/ALL subquery not materialized (internal error)");
  const Value array = eval_expr(**right, context);
  if (array.is_null()) return Value();
  if (array.tag() != ValueTag::Array) throw type_mismatch("ARRAY", array);

  const Collation collation = resolve_comparison_collation(*expr.left, **right, context.scope);
  bool seen_true = false, seen_false = false, seen_null = false;
  for (const Value& element : array.as_array()) {
    const Value holds = left.is_null() || element.is_null()
                            ? Value()
                            : eval_binary_collated(left, expr.op, element, collation, context.statement);
    if (holds.is_null())
      seen_null = true;
    else
      (holds.as_boolean() ? seen_true : seen_false) = true;
  }
  return combine(expr.quantifier, seen_true, seen_false, seen_null);
}

}  // namespace vorlane
