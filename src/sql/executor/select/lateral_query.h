#pragma once

#include <optional>
#include <vector>

#include "sql/eval/row_evaluator.h"
#include "sql/executor/subquery/outer_references.h"
#include "sql/executor/subquery/subquery_plan.h"
#include "sql/planner/join_order.h"

namespace vorlane {

// A LATERAL item of FROM, bound to the items before it. The context outlives it.
class LateralQuery {
 public:
  // `before` has the names of those items of the block.
  LateralQuery(const QueryContext& queries, const SelectStmt& select, SelectQuery query,
               const ColumnScope& before);
  LateralQuery(const LateralQuery&) = delete;
  LateralQuery& operator=(const LateralQuery&) = delete;

  // Its rows, where it is a derived table like any other. Nothing: it reads the items before it, or fails,
  // which counts only if they have a row.
  std::optional<Relation> run_once() const;

  std::vector<SourceColumn> find_columns() const;

  // As a `Join`, with what the query gives for each left row as its right side. It runs once for the same
  // values, unless it may give another result each time.
  void join(const BatchProducer& left, const JoinStep& step, const RowEvaluator& evaluate,
            const BatchSink& sink);

 private:
  class Results;

  const QueryContext& queries_;
  SelectQuery query_;
  OuterReferences references_;
  SubqueryPlan plan_;
};

}  // namespace vorlane
