#include "sql/executor/subquery/subquery_workers.h"

#include <algorithm>
#include <atomic>

#include "base/worker_pool.h"
#include "sql/value/sql_error.h"
#include "txn/read_txn.h"

namespace vorlane {
namespace {

constexpr size_t kRunsInShare = SubqueryWorkers::kFewestRuns / 2;

}  // namespace

struct SubqueryWorkers::Worker {
  Worker(const QueryContext& around, const SelectStmt& subquery, const OuterReferences& references)
      : txn(around.txn.reader()),
        references(references),
        plan(around.with_txn(*txn), subquery, this->references) {}

  const std::unique_ptr<ReadTxn> txn;
  OuterReferences references;
  SubqueryPlan plan;
};

SubqueryWorkers::SubqueryWorkers(const QueryContext& around, const SelectStmt& subquery,
                                 const OuterReferences& references) {
  while (workers_.size() < worker_count())
    workers_.push_back(std::make_unique<Worker>(around, subquery, references));
}

SubqueryWorkers::~SubqueryWorkers() = default;

void SubqueryWorkers::run_all(size_t count, const std::function<void(SubqueryPlan&, size_t)>& run) {
  std::atomic<size_t> next{0};
  parallel_for(std::min(workers_.size(), count / kRunsInShare), [&](size_t worker) {
    try {
      for (size_t first; (first = next.fetch_add(kRunsInShare)) < count;)
        for (size_t i = first; i < std::min(first + kRunsInShare, count); ++i) run(workers_[worker]->plan, i);
    } catch (const SqlError&) {
      next = count;
    }
  });
}

}  // namespace vorlane
