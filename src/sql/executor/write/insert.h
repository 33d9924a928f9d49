#pragma once

#include "sql/executor/outcome.h"
#include "sql/executor/query_context.h"
#include "sql/executor/write/prepared_change.h"
#include "sql/tree/query.h"

namespace vorlane {

struct InsertPlan;

// INSERT. A failure may leave rows of the statement in the transaction.
Outcome execute_insert(const QueryContext& queries, const InsertStmt& insert);
PreparedChange prepare_insert(const QueryContext& queries, const InsertStmt& insert);

// The same with a plan that was made for the objects of this catalog.
Outcome run_insert(const QueryContext& queries, const InsertPlan& plan);

}  // namespace vorlane
