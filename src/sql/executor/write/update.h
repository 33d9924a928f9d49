#pragma once

#include "sql/executor/outcome.h"
#include "sql/executor/query_context.h"
#include "sql/executor/write/prepared_change.h"
#include "sql/tree/query.h"

namespace vorlane {

// Changes each row once for which WHERE is true before the first change.
Outcome execute_update(const QueryContext& queries, const UpdateStmt& update);
PreparedChange prepare_update(const QueryContext& queries, const UpdateStmt& update);

}  // namespace vorlane
