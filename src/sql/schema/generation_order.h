#pragma once

#include <vector>

#include "sql/schema/table_schema.h"

namespace vorlane {

// The generated columns in the order in which they are computed: each behind those that it reads, else as
// they stand in the table.
//
//   v BOOLEAN AS (twice IN (2, 4)), twice INTEGER AS (n * 2)      first twice, then v
//
// Where some read one another, or one itself, what has not been computed yet is NULL.
std::vector<ColumnPosition> generation_order(const TableSchema& table);

}  // namespace vorlane
