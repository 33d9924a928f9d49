#pragma once

#include <optional>
#include <span>

#include "sql/eval/column_scope.h"
#include "sql/tree/expr.h"
#include "sql/value/statement_context.h"

namespace vorlane {

struct EvalContext;

// Input positions from here on are no part of the row: an InputSlotSource has their values.
inline constexpr uint32_t kFirstInputSlot = uint32_t{1} << 31;

// The position in the row that an expression reads, when it does nothing else.
inline std::optional<uint32_t> plain_column(const Expr& expr) noexcept {
  const auto* input = expr.as<InputRefExpr>();
  if (input == nullptr || input->index >= kFirstInputSlot) return std::nullopt;
  return input->index;
}

// Supplies values that are worked out only when an expression asks for them, such as the results of
// correlated subqueries.
class InputSlotSource {
 public:
  virtual ~InputSlotSource() = default;
  // Slots count from 0.
  virtual Value input_slot(uint32_t slot, const EvalContext& context) = 0;
};

// The row for which an expression is evaluated, and what else the expression may read. It owns nothing and is
// made for each row.
struct EvalContext {
  const StatementContext& statement;
  const ColumnScope& scope;  // of `row`
  std::span<const Value> row;
  InputSlotSource* slots = nullptr;

  // The row that an upsert could not insert.
  const ColumnScope* excluded_scope = nullptr;
  std::span<const Value> excluded_row;

  // OLD and NEW in the condition of a row trigger.
  const TriggerRows* trigger_rows = nullptr;
};

// The value of an expression. Subqueries, aggregates and window functions have been replaced before; those
// that were not are refused. Fails with what its operators and functions fail with.
Value eval_expr(const Expr& expr, const EvalContext& context);

// An expression that reads no row, such as a DEFAULT.
Value eval_constant(const Expr& expr, const StatementContext& context);

Value eval_unary_op(UnOp op, const Value& operand);

}  // namespace vorlane
