#pragma once

#include <optional>
#include <vector>

#include "sql/executor/outcome.h"
#include "sql/executor/query_context.h"
#include "sql/executor/write/insert_source.h"
#include "sql/executor/write/on_conflict.h"
#include "sql/executor/write/prepared_change.h"
#include "sql/executor/write/returning.h"
#include "sql/tree/query.h"

namespace vorlane {

// All of an INSERT that follows from the schema and the statement, which outlives it. It never changes, and
// serves any number of runs with any parameters.
struct InsertPlan {
  // Fails with `ColumnNotFound` and `CannotInsertIntoGeneratedColumn`, and as plan_on_conflict does.
  InsertPlan(TablePtr target, const InsertStmt& insert);

  const TablePtr table;

  // The column of each value. One may occur twice: then the later value stays.
  const std::vector<ColumnPosition> targets;
  const InsertSource source;

  // Those of the other columns that have a DEFAULT.
  const std::vector<const TableColumn*> defaults;

  const std::optional<OnConflictPlan> on_conflict;
  const std::optional<Returning> returning;
};

// INSERT. A failure may leave rows of the statement in the transaction.
Outcome execute_insert(const QueryContext& queries, const InsertStmt& insert);
PreparedChange prepare_insert(const QueryContext& queries, const InsertStmt& insert);

// The same with a plan that was made for the objects of this catalog.
Outcome run_insert(const QueryContext& queries, const InsertPlan& plan);

}  // namespace vorlane
