#pragma once

#include <memory>
#include <vector>

#include "sql/eval/row_evaluator.h"
#include "sql/value/batch.h"

namespace vorlane {

// Two steps between a producer and its sink. Both take bound expressions, which they refer to as to the
// evaluator, serve one thread, and fail as a BatchProducer does. Parameters and the values of an outer row
// are read anew for each batch, so they serve many runs. `pass` says whether the sink wants more.

// Leaves out the rows for which a condition is not true.
class BatchFilter {
 public:
  BatchFilter(const Expr& condition, const RowEvaluator& evaluate);
  BatchFilter(BatchFilter&&) noexcept;
  ~BatchFilter();

  bool pass(Batch& batch, const BatchSink& sink);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

// Makes of each row one with a column for each expression, at the same place of a batch of the same size. A
// column that is only named is not copied.
class BatchProjection {
 public:
  BatchProjection(std::span<const Expr> exprs, const RowEvaluator& evaluate);
  BatchProjection(BatchProjection&&) noexcept;
  ~BatchProjection();

  bool pass(const Batch& batch, const BatchSink& sink);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace vorlane
