#pragma once

#include "sql/executor/outcome.h"
#include "sql/executor/query_context.h"
#include "sql/executor/write/prepared_change.h"
#include "sql/executor/write/targets.h"
#include "sql/tree/query.h"

namespace vorlane {

// All of a DELETE that follows from the schema and the statement, which outlives it. It never changes, and
// serves any number of runs with any parameters.
struct DeletePlan {
  DeletePlan(TablePtr target, const DeleteStmt& deletion, SuppliedRows supplied);

  const TablePtr table;
  const TargetSearch search;
  const std::optional<Returning> returning;
};

Outcome execute_delete(const QueryContext& queries, const DeleteStmt& deletion);
PreparedChange prepare_delete(const QueryContext& queries, const DeleteStmt& deletion);

// The same with a plan that was made for the objects of this catalog.
Outcome run_delete(const QueryContext& queries, const DeletePlan& plan);

}  // namespace vorlane
