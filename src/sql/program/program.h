#pragma once

#include <atomic>

#include "sql/executor/statement.h"
#include "sql/executor/statement_plan.h"
#include "sql/program/kept_result.h"

namespace vorlane {

// What one run of a statement leaves to the next ones under the same definitions. The statement outlives it,
// and any thread may use it.
class Program {
 public:
  Program(const Statement& statement, const Catalog& catalog)
      : statement_(statement), plan_(statement, catalog) {}

  const StatementPlan& plan() const noexcept { return plan_; }

  // As `execute_statement` does, unless an earlier run has left the result or parts of it in `kept`.
  ExecutionResult run(Txn& txn, Catalog& catalog, const StatementContext& context, KeptResults& kept);

 private:
  ExecutionResult run_with_parts(Txn& txn, Catalog& catalog, const StatementContext& context,
                                 KeptResults& kept);

  const Statement& statement_;
  const StatementPlan plan_;
  KeptResult result_;
  SnapshotPlace parts_;  // its KeptParts
  std::atomic<bool> had_large_part_{false};
};

}  // namespace vorlane
