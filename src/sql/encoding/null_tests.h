#pragma once

#include <vector>

#include "sql/schema/table_schema.h"
#include "sql/tree/query.h"

namespace vorlane {

// The columns of a table of which an expression, or a whole SELECT block, asks nothing but whether they are
// NULL, as `photo IS NULL` and COUNT(photo) do. Ascending.
std::vector<ColumnPosition> find_null_tests(const Expr& expr, const TableSchema& table);
std::vector<ColumnPosition> find_null_tests(const SelectStmt& block, const TableSchema& table);

}  // namespace vorlane
