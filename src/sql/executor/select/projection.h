#pragma once

#include <optional>
#include <span>

#include "sql/eval/eval_batch.h"

namespace vorlane {

// A BatchProjection that is set up only when there is something to compute: expressions that all name columns
// take no memory, which a block that reads one row would notice.
class Projection {
 public:
  Projection(std::span<const Expr> exprs, const RowEvaluator& evaluate)
      : exprs_(exprs), evaluate_(evaluate) {}

  bool pass(const Batch& batch, const BatchSink& sink);

 private:
  std::span<const Expr> exprs_;
  const RowEvaluator& evaluate_;
  std::optional<BatchProjection> computed_;
};

}  // namespace vorlane
