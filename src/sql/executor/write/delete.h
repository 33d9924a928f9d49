#pragma once

#include "sql/executor/outcome.h"
#include "sql/executor/query_context.h"
#include "sql/executor/write/prepared_change.h"
#include "sql/tree/query.h"

namespace vorlane {

Outcome execute_delete(const QueryContext& queries, const DeleteStmt& deletion);
PreparedChange prepare_delete(const QueryContext& queries, const DeleteStmt& deletion);

}  // namespace vorlane
