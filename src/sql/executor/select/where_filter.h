#pragma once

#include <span>
#include <vector>

#include "sql/eval/eval_batch.h"
#include "sql/planner/column_condition.h"
#include "sql/planner/safe_condition.h"

namespace vorlane {

// Leaves out the rows for which a part of WHERE is not true. The evaluator has the scope of its names, and
// outlives this, as WHERE does.
class WhereFilter {
 public:
  WhereFilter(const Expr& where, const RowEvaluator& evaluate, std::span<const KnownColumn> known = {})
      : condition_(with_safe_parts_first(evaluate.bind(where), known, evaluate.context)),
        filter_(condition_, evaluate),
        context_(evaluate.context),
        constants_(find_constants(where, evaluate.scope, SuppliedRows::of(context_))) {}
  WhereFilter(const WhereFilter&) = delete;
  WhereFilter& operator=(const WhereFilter&) = delete;

  // Whether there is no need to look at any row.
  bool lets_none_pass() const { return let_none_pass(constants_, context_); }

  bool pass(Batch& batch, const BatchSink& sink) { return filter_.pass(batch, sink); }

 private:
  const Expr condition_;
  BatchFilter filter_;
  const StatementContext& context_;
  const std::vector<const Expr*> constants_;
};

}  // namespace vorlane
