#pragma once

#include <memory>

#include "sql/eval/row_evaluator.h"
#include "sql/planner/group_plan.h"
#include "sql/value/batch.h"

namespace vorlane {

// Makes the rows of a plan's groups. It refers to the plan and to the evaluator, and serves any number of
// runs on one thread.
class GroupRows {
 public:
  GroupRows(const GroupPlan& plan, const RowEvaluator& evaluate);
  ~GroupRows();

  // Reads all that `produce` gives, and hands the groups that HAVING lets pass to the sink, ascending by
  // their keys, as a BatchProducer does.
  void run(const BatchProducer& produce, const BatchSink& sink);

  // Whether any row came in the last run.
  bool has_rows() const noexcept { return has_rows_; }

 private:
  class Run;

  const GroupPlan& plan_;
  const RowEvaluator& evaluate_;
  bool has_rows_ = false;
  std::unique_ptr<Run> spare_;  // what a small run has left for the next one
};

}  // namespace vorlane
