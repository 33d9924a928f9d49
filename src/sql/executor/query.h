#pragma once

#include "sql/executor/query_context.h"
#include "sql/parser/query.h"
#include "sql/value/result.h"

namespace vorlane {

// A whole query: what a SELECT statement is, and the source of INSERT ... SELECT.
Relation run_query(const QueryContext& context, const SelectQuery& query);

// The same as the result of a statement.
QueryResult execute_query(const QueryContext& context, const SelectQuery& query);

}  // namespace vorlane
