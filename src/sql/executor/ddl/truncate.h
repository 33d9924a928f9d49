#pragma once

#include "sql/executor/outcome.h"
#include "sql/executor/query_context.h"
#include "sql/tree/statement.h"

namespace vorlane {

// TRUNCATE: empties tables without a look at their rows. A table that others refer to is only emptied
// together with them.
Outcome execute_truncate(const QueryContext& queries, const TruncateStmt& truncate);

}  // namespace vorlane
