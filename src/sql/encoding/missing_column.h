#pragma once

#include "sql/schema/table_schema.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// What a column is in a row that was written before the column was added: its DEFAULT, worked out for this
// row and converted like any value that is stored, else NULL. Fails with what these two fail with, and with
// `NotNullViolation` when the DEFAULT of a NOT NULL column is NULL.
Value missing_column_value(const TableColumn& column, bool strict, const StatementContext& context);

}  // namespace vorlane
