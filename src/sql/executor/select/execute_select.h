#pragma once

#include "sql/executor/query_context.h"
#include "sql/planner/relation.h"
#include "sql/tree/query.h"

namespace vorlane {

// Runs one SELECT block: finds out what FROM names and chooses how the rows are made.
Relation execute_select(const QueryContext& queries, const SelectStmt& select);

}  // namespace vorlane
