#pragma once

#include <algorithm>
#include <vector>

#include "sql/eval/eval_batch.h"
#include "sql/eval/stands_still.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/safe_condition.h"

namespace vorlane {

// Leaves out the rows for which a part of WHERE is not true. The evaluator has the scope of its names, and
// outlives this.
class WhereFilter {
 public:
  WhereFilter(const Expr& where, const RowEvaluator& evaluate)
      : condition_(with_safe_parts_first(evaluate.bind(where), evaluate.scope.size(), evaluate.context)),
        filter_(condition_, evaluate),
        context_(evaluate.context) {
    for (const Expr* part : split_conjuncts(where))
      if (stands_still(*part, SuppliedRows::of(context_))) constants_.push_back(*part);
  }
  WhereFilter(const WhereFilter&) = delete;
  WhereFilter& operator=(const WhereFilter&) = delete;

  // Whether a part that reads no row rules all of them out, as 1 = 0 does. It may hold a parameter, so each
  // run asks.
  bool lets_none_pass() const {
    return std::ranges::any_of(constants_, [&](const Expr& part) { return is_never_true(part, context_); });
  }

  bool pass(Batch& batch, const BatchSink& sink) { return filter_.pass(batch, sink); }

 private:
  const Expr condition_;
  BatchFilter filter_;
  const StatementContext& context_;
  std::vector<Expr> constants_;
};

}  // namespace vorlane
