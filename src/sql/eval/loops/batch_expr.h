#pragma once

#include <memory>
#include <span>

#include "sql/eval/loops/operand.h"
#include "sql/eval/row_evaluator.h"

namespace vorlane {

// A node of a bound expression that is evaluated for many rows at once, with room for its values. It refers
// to the expression and the evaluator, and serves one thread.
//
// It fails whenever `eval_expr` would for one of the rows, but perhaps for another row or reason, and seldom
// where that would not. So an `SqlError` only says that these rows must be evaluated one by one.
class BatchExpr {
 public:
  virtual ~BatchExpr() = default;

  // For at least one place. The result is good until the next call, and as long as the batch.
  Operand evaluate(const Places& places);

  // Moves the places at which it is true to the front of the list, and says how many they are.
  virtual size_t keep_true(const Batch& batch, std::span<uint16_t> places);

  // Whether it fails for none of the rows of this batch, so that it need not see them all.
  virtual bool cannot_fail(const Batch&) { return false; }

 private:
  virtual Operand compute(const Places& places) = 0;
};

std::unique_ptr<BatchExpr> make_batch_expr(const Expr& expr, const RowEvaluator& evaluate);

}  // namespace vorlane
