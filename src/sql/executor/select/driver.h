#pragma once

#include "sql/executor/query_context.h"
#include "sql/parser/query.h"
#include "sql/value/result.h"

namespace vorlane {

// Runs one SELECT block: finds out what FROM names and chooses how the rows are made.
QueryResult execute_select(const QueryContext& context, const SelectStmt& select);

}  // namespace vorlane
