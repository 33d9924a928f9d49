#pragma once

#include <vector>

#include "sql/eval/column_scope.h"
#include "sql/schema/table_schema.h"
#include "sql/tree/expr.h"

namespace vorlane {

// The names of a table's columns, for expressions over its rows. Made once and kept with the schema.
const ColumnScope& table_scope(const TableSchema& table);

// The column that the node is the name of. Null when it is none.
const TableColumn* named_column(const Expr& node, const TableSchema& table) noexcept;

// The columns that an expression reads from a row of the table, ascending and each once. What subqueries read
// does not count.
std::vector<ColumnPosition> expr_column_positions(const Expr& expr, const TableSchema& table);

}  // namespace vorlane
