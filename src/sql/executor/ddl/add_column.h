#pragma once

#include <string_view>

#include "sql/executor/ddl/ddl_context.h"
#include "sql/tree/statement.h"

namespace vorlane {

// ADD COLUMN to a table that the statement calls `written_name`. The rows that are there simply lack the new
// slot, and readers take the DEFAULT for it. They are read only where the column has something to test for
// each, and written only where the DEFAULT would not be the same tomorrow.
void add_column(const DdlContext& ddl, const TableSchema& table, std::string_view written_name,
                const AddColumn& add);

}  // namespace vorlane
