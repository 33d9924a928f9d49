#pragma once

#include "sql/executor/query_context.h"
#include "sql/parser/query.h"
#include "sql/planner/relation.h"

namespace vorlane {

// Runs one SELECT block: finds out what FROM names and chooses how the rows are made.
Relation execute_select(const QueryContext& context, const SelectStmt& select);

}  // namespace vorlane
