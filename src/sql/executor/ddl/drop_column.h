#pragma once

#include "sql/executor/ddl/ddl_context.h"
#include "sql/tree/statement.h"

namespace vorlane {

// DROP COLUMN. No row is touched: the slot of the column is never read again. Indexes that compute from the
// column go with it; whatever else of the table needs it keeps it there.
void drop_column(const DdlContext& ddl, const TableSchema& table, const DropColumn& drop);

}  // namespace vorlane
