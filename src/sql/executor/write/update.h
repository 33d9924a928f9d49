#pragma once

#include "sql/executor/outcome.h"
#include "sql/executor/query_context.h"
#include "sql/executor/write/prepared_change.h"
#include "sql/executor/write/targets.h"
#include "sql/tree/query.h"

namespace vorlane {

// All of an UPDATE that follows from the schema and the statement, which outlives it. It never changes, and
// serves any number of runs with any parameters.
struct UpdatePlan {
  UpdatePlan(TablePtr target, const UpdateStmt& update, SuppliedRows supplied);

  const TablePtr table;
  const std::vector<Assignment>& assignments;
  const SetClause set;
  const bool set_has_subquery;
  const TargetSearch search;
  const std::optional<Returning> returning;
};

// Changes each row once for which WHERE is true before the first change.
Outcome execute_update(const QueryContext& queries, const UpdateStmt& update);
PreparedChange prepare_update(const QueryContext& queries, const UpdateStmt& update);

// The same with a plan that was made for the objects of this catalog.
Outcome run_update(const QueryContext& queries, const UpdatePlan& plan);

}  // namespace vorlane
