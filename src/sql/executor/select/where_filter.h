#pragma once

#include "sql/eval/eval_batch.h"
#include "sql/planner/safe_condition.h"

namespace vorlane {

// Leaves out the rows for which a part of WHERE is not true. The evaluator has the scope of its names, and
// outlives this.
class WhereFilter {
 public:
  WhereFilter(const Expr& where, const RowEvaluator& evaluate)
      : condition_(with_safe_parts_first(evaluate.bind(where), evaluate.scope.size(), evaluate.context)),
        filter_(condition_, evaluate) {}
  WhereFilter(const WhereFilter&) = delete;
  WhereFilter& operator=(const WhereFilter&) = delete;

  bool pass(Batch& batch, const BatchSink& sink) { return filter_.pass(batch, sink); }

 private:
  const Expr condition_;
  BatchFilter filter_;
};

}  // namespace vorlane
