#include "sql/planner/null_rejection.h"

#include <functional>
#include <variant>

#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/check_stack.h"
#include "sql/value/compare.h"
#include "sql/value/value_set.h"

namespace vorlane {
namespace {

// What a condition can come out as. If it can be neither, it is always NULL.
struct Outcomes {
  bool can_be_true, can_be_false;
};

constexpr Outcomes kAny{true, true}, kNull{false, false};

Outcomes negate_if(bool negated, Outcomes outcomes) {
  return negated ? Outcomes{outcomes.can_be_false, outcomes.can_be_true} : outcomes;
}

class OutcomeFinder {
 public:
  explicit OutcomeFinder(const std::function<bool(uint32_t)>& is_null) : is_null_(is_null) {}

  Outcomes find(const Expr& condition) const {
    check_stack();
    return std::visit(*this, condition.node);
  }

  Outcomes operator()(const BinaryExpr& binary) const {
    if (is_comparison(binary.op) || binary.op == BinOp::JsonPathMatch || binary.op == BinOp::JsonContains)
      return is_missing(*binary.left) || is_missing(*binary.right) ? kNull : kAny;
    if (binary.op != BinOp::And && binary.op != BinOp::Or) return kAny;
    const Outcomes left = find(*binary.left), right = find(*binary.right);
    if (binary.op == BinOp::And)
      return {left.can_be_true && right.can_be_true, left.can_be_false || right.can_be_false};
    return {left.can_be_true || right.can_be_true, left.can_be_false && right.can_be_false};
  }
  Outcomes operator()(const UnaryExpr& unary) const {
    return unary.op == UnOp::Not ? negate_if(true, find(*unary.operand)) : kAny;
  }
  Outcomes operator()(const InputRefExpr& column) const { return is_null_(column.index) ? kNull : kAny; }
  Outcomes operator()(const LiteralExpr& constant) const {
    if (constant.value.is_null()) return kNull;
    return {is_true(constant.value), !is_true(constant.value)};
  }
  Outcomes operator()(const CoalesceExpr& choice) const {
    Outcomes any = kNull;
    for (const Expr& operand : choice.operands) {
      const Outcomes one = find(operand);
      any = {any.can_be_true || one.can_be_true, any.can_be_false || one.can_be_false};
    }
    return any;
  }
  Outcomes operator()(const IsNotNullExpr& test) const { return {!is_missing(*test.operand), true}; }
  Outcomes operator()(const LikeExpr& like) const { return is_missing(*like.operand) ? kNull : kAny; }
  Outcomes operator()(const BetweenExpr& between) const {
    if (is_missing(*between.operand)) return kNull;
    return negate_if(between.negated, {!is_missing(*between.low) && !is_missing(*between.high), true});
  }
  // Nothing is in an empty list, not even a NULL.
  Outcomes operator()(const InListExpr& in) const {
    return is_missing(*in.operand) && !in.list.empty() ? kNull : kAny;
  }
  Outcomes operator()(const InSetExpr& in) const {
    if (in.values->size() == 0 && !in.has_null) return negate_if(in.negated, {false, true});
    return is_missing(*in.operand) ? kNull : kAny;
  }
  // Of no values, ANY is false and ALL is true.
  Outcomes operator()(const QuantifiedExpr& comparison) const {
    const bool is_all = comparison.quantifier == Quantifier::All;
    return is_missing(*comparison.left) ? Outcomes{is_all, !is_all} : kAny;
  }
  template <class Other>
  Outcomes operator()(const Other&) const {
    return kAny;
  }

 private:
  // Whether the operand is always NULL. Most make NULL of a NULL.
  bool is_missing(const Expr& operand) const {
    const auto is_missing_too = [this](const Expr& child) { return is_missing(child); };
    if (const auto* column = operand.as<InputRefExpr>()) return is_null_(column->index);
    if (gives_boolean(operand)) {
      const Outcomes outcomes = find(operand);
      return !outcomes.can_be_true && !outcomes.can_be_false;
    }
    if (operand.as<CoalesceExpr>()) return !any_child(operand, std::not_fn(is_missing_too));
    return !operand.as<CaseExpr>() && any_child(operand, is_missing_too);
  }

  const std::function<bool(uint32_t)>& is_null_;
};

}  // namespace

bool rejects_nulls(const Expr& condition, const std::function<bool(uint32_t column)>& is_null) {
  return !OutcomeFinder(is_null).find(condition).can_be_true;
}

}  // namespace vorlane
