#pragma once

#include <optional>
#include <vector>

#include "sql/executor/write/insert_source.h"
#include "sql/executor/write/on_conflict.h"
#include "sql/executor/write/returning.h"
#include "sql/tree/query.h"

namespace vorlane {

// All of an INSERT that follows from the schema and the statement, which outlives it. It never changes, and
// serves any number of runs with any parameters.
struct InsertPlan {
  TablePtr table;

  // The column of each value. One may occur twice: then the later value stays.
  std::vector<ColumnPosition> targets;
  InsertSource source;

  // Those of the other columns that have a DEFAULT.
  std::vector<const TableColumn*> defaults;

  std::optional<OnConflictPlan> on_conflict;
  std::optional<Returning> returning;
};

// Fails with `ColumnNotFound` and `CannotInsertIntoGeneratedColumn`, and as plan_on_conflict does.
InsertPlan plan_insert(TablePtr table, const InsertStmt& insert);

}  // namespace vorlane
