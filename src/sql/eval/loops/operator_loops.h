#pragma once

#include "sql/eval/loops/operand.h"
#include "sql/value/collation.h"
#include "sql/value/operators.h"
#include "sql/value/statement_context.h"

namespace vorlane {

struct InSetExpr;

// Applies operators to operands at some places of a batch: as a loop over arrays where their types have one,
// else value by value. That way also meets the error where a loop would fail. A result is good until the next
// call.
class OperatorLoops {
 public:
  explicit OperatorLoops(const StatementContext& context) : context_(context) {}

  Operand binary(const Operand& left, BinOp op, const Operand& right, Collation collation,
                 const Places& places);
  Operand unary(UnOp op, const Operand& operand, const Places& places);
  Operand is_null(const Operand& operand, bool negated, const Places& places);
  Operand cast(const Operand& operand, DataType target, const Places& places);
  // `escape` is null when none was written.
  Operand like(const Operand& text, const Operand& pattern, const Operand* escape, bool negated,
               const Places& places);
  Operand in_set(const Operand& operand, const InSetExpr& set, Collation collation, const Places& places);

 private:
  const StatementContext& context_;
  OperandBuffer result_;
};

// Moves the places at which an operand is true to the front of the list, and says how many they are.
size_t keep_true_places(const Operand& operand, std::span<uint16_t> places);

}  // namespace vorlane
