#pragma once

#include <exception>
#include <memory>
#include <vector>

#include "sql/eval/columns_read.h"
#include "sql/eval/row_evaluator.h"
#include "sql/value/batch.h"

namespace vorlane {

// Two steps between a producer and its sink. Both take bound expressions, which they refer to as to the
// evaluator, serve one thread, and fail as a BatchProducer does. Parameters and the values of an outer row
// are read anew for each batch, so they serve many runs. `pass` says whether the sink wants more.
//
// They run loops over the columns (`loops/`). Where one fails, they go through the batch again with
// `eval_expr`, which finds the first row that does. Few rows, and expressions that run subqueries, only go
// that way.

// Leaves out the rows for which a condition is not true.
class BatchFilter {
 public:
  BatchFilter(const Expr& condition, const RowEvaluator& evaluate);
  BatchFilter(BatchFilter&&) noexcept;
  ~BatchFilter();

  bool pass(Batch& batch, const BatchSink& sink);

 private:
  struct Loops;

  bool try_loops(Batch& batch);

  const Expr& condition_;
  const RowEvaluator& evaluate_;
  ColumnsRead read_;
  std::unique_ptr<Loops> loops_;  // from the first batch on that is worth them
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
  struct Computed;

  bool try_loops(const Batch& batch);
  std::exception_ptr evaluate_rows(const Batch& batch);

  const std::span<const Expr> exprs_;
  const RowEvaluator& evaluate_;
  std::vector<Computed> computed_;  // the expressions that are more than a name
  Batch made_;
};

}  // namespace vorlane
