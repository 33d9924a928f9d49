#pragma once

#include <vector>

#include "sql/encoding/generated_column.h"
#include "sql/tree/query.h"

namespace vorlane {

// How the values of an INSERT become rows of its table: worked out once for all of them. It refers to the
// schema.
struct InsertPlan {
  // The column of each value. One may occur twice: then the later value stays.
  std::vector<ColumnPosition> targets;

  // Those of the other columns that have a DEFAULT.
  std::vector<const TableColumn*> defaults;

  // The STORED columns, and those VIRTUAL ones that somebody reads before the row is stored.
  std::vector<const GeneratedColumn*> generated;

  // The VIRTUAL columns that only RETURNING reads. They are computed for rows that have been stored.
  std::vector<const GeneratedColumn*> returned;
};

// Fails with `ColumnNotFound` and `CannotInsertIntoGeneratedColumn`.
InsertPlan plan_insert(const TableSchema& table, const InsertStmt& insert);

}  // namespace vorlane
