#include "sql/eval/eval.h"

#include <fmt/format.h>

#include <exception>

#include "base/ascii.h"
#include "base/cancel.h"
#include "sql/datetime/arithmetic.h"
#include "sql/eval/cast.h"
#include "sql/eval/comparison.h"
#include "sql/eval/functions.h"
#include "sql/eval/like.h"
#include "sql/eval/membership.h"
#include "sql/eval/operators.h"
#include "sql/value/check_stack.h"
#include "sql/value/compare.h"
#include "sql/value/refuse.h"
#include "sql/value/sql_error.h"
#include "sql/value/type_mismatch.h"

namespace vorlane {
namespace {

// The value of an operand: where it lies already, or in `room` when it must be computed. A comparison of two
// columns so copies neither.
const Value& operand(const Expr& expr, const EvalContext& context, Value& room) {
  if (const auto* literal = expr.as<LiteralExpr>()) return literal->value;
  if (const auto* input = expr.as<InputRefExpr>())
    if (input->index < context.row.size()) return context.row[input->index];
  return room = eval_expr(expr, context);
}

class Evaluator {
 public:
  explicit Evaluator(const EvalContext& context) : context_(context) {}

  Value operator()(const LiteralExpr& expr) const { return expr.value; }
  Value operator()(const BoundColumnExpr& expr) const { return expr.value; }

  Value operator()(const InputRefExpr& expr) const {
    if (expr.index >= kFirstInputSlot && context_.slots != nullptr)
      return context_.slots->input_slot(expr.index - kFirstInputSlot, context_);
    if (expr.index >= context_.row.size())
      throw SqlError(SqlError::Plan,
                     fmt::format("internal input slot {} is outside the execution row", expr.index));
    return context_.row[expr.index];
  }

  Value operator()(const ColumnExpr& expr) const { return context_.row[context_.scope.resolve(expr.name)]; }

  Value operator()(const QualifiedColumnExpr& expr) const {
    if (context_.excluded_scope != nullptr && equals_ignore_case(expr.table, "excluded"))
      return context_.excluded_row[context_.excluded_scope->resolve(ascii_lower(expr.column))];
    const TriggerRows* rows =
        context_.trigger_rows != nullptr ? context_.trigger_rows : context_.statement.trigger_rows;
    if (rows != nullptr) {
      if (equals_ignore_case(expr.table, "old")) return trigger_value(*rows, rows->old_row, expr.column);
      if (equals_ignore_case(expr.table, "new")) return trigger_value(*rows, rows->new_row, expr.column);
    }
    return context_.row[context_.scope.resolve_qualified(expr.table, expr.column)];
  }

  Value operator()(const BinaryExpr& expr) const {
    Value left_room, right_room;
    const Value& left = operand(*expr.left, context_, left_room);
    const Value& right = operand(*expr.right, context_, right_room);
    const Collation collation = collation_of(expr.collation, *expr.left, *expr.right);
    return eval_binary_collated(left, expr.op, right, collation, context_.statement);
  }

  Value operator()(const UnaryExpr& expr) const {
    Value room;
    return eval_unary_op(expr.op, operand(*expr.operand, context_, room));
  }

  Value operator()(const IsNullExpr& expr) const {
    Value room;
    return Value::boolean(operand(*expr.operand, context_, room).is_null());
  }
  Value operator()(const IsNotNullExpr& expr) const {
    Value room;
    return Value::boolean(!operand(*expr.operand, context_, room).is_null());
  }

  Value operator()(const FunctionExpr& expr) const { return call_scalar_function(*expr.call, context_); }
  Value operator()(const CountStarExpr&) const { refuse("COUNT(*) in non-aggregate context"); }

  Value operator()(const InSubqueryExpr&) const { refuse(kSubquery); }
  Value operator()(const ExistsExpr&) const { refuse(kSubquery); }
  Value operator()(const ScalarSubqueryExpr&) const { refuse(kSubquery); }

  Value operator()(const InListExpr& expr) const { return eval_in_list(expr, context_); }
  Value operator()(const InSetExpr& expr) const { return eval_in_set(expr, context_); }
  Value operator()(const QuantifiedExpr& expr) const { return eval_quantified(expr, context_); }

  Value operator()(const BetweenExpr& expr) const {
    Value room, low_room, high_room;
    const Value& value = operand(*expr.operand, context_, room);
    const Value& low = operand(*expr.low, context_, low_room);
    const Value& high = operand(*expr.high, context_, high_room);
    const Collation low_collation = collation_of(expr.low_collation, *expr.operand, *expr.low);
    const Collation high_collation = collation_of(expr.high_collation, *expr.operand, *expr.high);

    const Value above = eval_binary_collated(value, BinOp::GtEq, low, low_collation, context_.statement);
    const Value below = eval_binary_collated(value, BinOp::LtEq, high, high_collation, context_.statement);
    const Value between = eval_binary_op(above, BinOp::And, below, context_.statement);
    return between.is_null() ? between : Value::boolean(between.as_boolean() != expr.negated);
  }

  Value operator()(const IsDistinctFromExpr& expr) const {
    Value left_room, right_room;
    const Value& left = operand(*expr.left, context_, left_room);
    const Value& right = operand(*expr.right, context_, right_room);
    const bool equal = left.is_null() || right.is_null() ? left.is_null() && right.is_null()
                                                         : equals(left, *expr.left, right, *expr.right);
    return Value::boolean(equal == expr.negated);
  }

  Value operator()(const LikeExpr& expr) const {
    Value room, pattern_room, escape_room;
    const Value& text = operand(*expr.operand, context_, room);
    const Value& pattern = operand(*expr.pattern, context_, pattern_room);
    const Value* escape = expr.escape ? &operand(*expr.escape, context_, escape_room) : nullptr;
    return eval_like(text, pattern, escape, expr.negated, context_.statement.cancel);
  }

  Value operator()(const CaseExpr& expr) const {
    const Value subject = expr.operand ? eval_expr(*expr.operand, context_) : Value();
    for (const auto& [condition, result] : expr.branches) {
      const Value tested = eval_expr(condition, context_);
      const bool selected = expr.operand ? !subject.is_null() && !tested.is_null() &&
                                               equals(subject, *expr.operand, tested, condition)
                                         : is_true(tested);
      if (selected) return eval_expr(result, context_);
    }
    return expr.else_result ? eval_expr(*expr.else_result, context_) : Value();
  }

  Value operator()(const CoalesceExpr& expr) const {
    for (const Expr& candidate : expr.operands)
      if (Value value = eval_expr(candidate, context_); !value.is_null()) return value;
    return Value();
  }

  Value operator()(const CastExpr& expr) const {
    return eval_cast(eval_expr(*expr.operand, context_), expr.data_type, context_.statement.cancel);
  }

  Value operator()(const ParameterExpr& expr) const {
    const auto parameters = context_.statement.parameters;
    if (expr.number == 0 || expr.number > parameters.size())
      throw SqlError(SqlError::ParameterCountMismatch, expr.number, parameters.size());
    return parameters[expr.number - 1];
  }

  Value operator()(const WindowFunctionExpr&) const {
    refuse("window functions are only allowed in SELECT columns");
  }
  Value operator()(const CollateExpr& expr) const { return eval_expr(*expr.operand, context_); }
  Value operator()(const TypedNullRecordExpr&) const { return Value(); }

  Value operator()(const AllOfExpr& expr) const {
    if (expr.was_tried && !context_.statement.may_have_passed_failure()) return Value::boolean(true);
    std::exception_ptr failure;
    for (const Expr& condition : expr.conditions) {
      try {
        if (!is_true(eval_expr(condition, context_))) return Value::boolean(false);
      } catch (const SqlError&) {
        if (!failure) failure = std::current_exception();
      }
    }
    if (failure && !expr.is_attempt) std::rethrow_exception(failure);
    if (failure) context_.statement.note_passed_failure();
    return Value::boolean(true);
  }

  Value operator()(const ArrayLiteralExpr& expr) const {
    std::vector<Value> elements;
    elements.reserve(expr.elements.size());
    for (const Expr& element : expr.elements) elements.push_back(eval_expr(element, context_));
    return Value::array(std::move(elements));
  }

 private:
  static constexpr const char* kSubquery = "subquery not materialized (internal error)";

  static Value trigger_value(const TriggerRows& rows, const Row* row, std::string_view column) {
    const uint32_t position = rows.columns->resolve(ascii_lower(column));
    return row != nullptr ? (*row)[position] : Value();
  }

  Collation collation_of(const ResolvedCollation& resolved, const Expr& left, const Expr& right) const {
    return resolve_comparison_collation(resolved, left, right, context_.scope);
  }

  bool equals(const Value& left, const Expr& left_expr, const Value& right, const Expr& right_expr) const {
    return eval_equals_collated(left, right,
                                resolve_comparison_collation(left_expr, right_expr, context_.scope));
  }

  const EvalContext& context_;
};

}  // namespace

Value eval_expr(const Expr& expr, const EvalContext& context) {
  check_stack();
  return std::visit(Evaluator(context), expr.node);
}

Value eval_constant(const Expr& expr, const StatementContext& context) {
  if (const auto* literal = expr.as<LiteralExpr>()) return literal->value;  // as nearly always
  static const ColumnScope kNoColumns;
  return eval_expr(expr, {.statement = context, .scope = kNoColumns});
}

Value eval_unary_op(UnOp op, const Value& operand) {
  if (operand.is_null()) return Value();
  if (op == UnOp::Not) {
    if (operand.tag() != ValueTag::Integer && operand.tag() != ValueTag::Boolean)
      throw type_mismatch("BOOLEAN", operand);
    return Value::boolean(!is_true(operand));
  }
  switch (operand.tag()) {
    case ValueTag::Integer:
      if (operand.as_integer() == std::numeric_limits<int64_t>::min())
        throw SqlError(SqlError::IntegerOverflow);
      return Value::integer(-operand.as_integer());
    case ValueTag::Real:
      return Value::real(-operand.as_real());
    case ValueTag::Interval:
      return Value::interval(interval_negate(operand.as_interval()));
    default:
      throw type_mismatch("numeric or INTERVAL", operand);
  }
}

}  // namespace vorlane
