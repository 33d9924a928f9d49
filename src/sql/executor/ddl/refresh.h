#pragma once

#include "sql/executor/ddl/ddl_context.h"
#include "sql/executor/query_context.h"
#include "sql/tree/statement.h"

namespace vorlane {

// REFRESH MATERIALIZED VIEW replaces all rows; with CONCURRENTLY only those that differ, unless the types of
// columns change. When the rows cannot be stored, transaction and catalog are as before.
void execute_refresh_matview(const DdlContext& ddl, const RefreshMatviewStmt& refresh);

// The same in two halves: the query runs on the snapshot, and the difference is found there.
LastStep prepare_refresh(const QueryContext& snapshot, const RefreshMatviewStmt& refresh);

}  // namespace vorlane
