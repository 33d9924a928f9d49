#pragma once

#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "sql/executor/subquery/subquery_plan.h"

namespace vorlane {

// Runs one subquery for many rows on all cores, each with a plan and a reader of its own. All that it is
// given outlives it, and nobody changes the database meanwhile.
class SubqueryWorkers {
 public:
  static constexpr size_t kFewestRuns = 64;  // that are worth waking a thread

  SubqueryWorkers(const QueryContext& around, const SelectStmt& subquery, const OuterReferences& references);
  ~SubqueryWorkers();

  // Calls `run(plan, i)` for each i below `count`, unless these are few. The rest is left out when one
  // fails: whoever wants that result later meets the failure himself.
  void run_all(size_t count, const std::function<void(SubqueryPlan&, size_t)>& run);

 private:
  struct Worker;
  std::vector<std::unique_ptr<Worker>> workers_;
};

}  // namespace vorlane
