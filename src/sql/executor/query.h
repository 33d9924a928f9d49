#pragma once

#include "sql/executor/outcome.h"
#include "sql/executor/query_context.h"
#include "sql/executor/row_stream.h"
#include "sql/tree/query.h"

namespace vorlane {

// A whole query: what a SELECT statement is, the source of INSERT ... SELECT, a derived table, a view.
StreamPtr open_query(const QueryContext& queries, const SelectQuery& query);
Relation run_query(const QueryContext& queries, const SelectQuery& query);

// What stands in a WITH entry or behind it. INSERT, UPDATE and DELETE give the rows of their RETURNING.
StreamPtr open_body(const QueryContext& queries, const SelectBody& body);
Relation run_body(const QueryContext& queries, const SelectBody& body);

// A whole query as a statement: its outcome is that of the body behind WITH, which may change rows.
Outcome execute_query(const QueryContext& queries, const SelectQuery& query);

}  // namespace vorlane
