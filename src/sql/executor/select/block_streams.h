#pragma once

#include "sql/executor/query_context.h"
#include "sql/executor/row_stream.h"
#include "sql/planner/table_read.h"
#include "sql/tree/query.h"

namespace vorlane {

// A SELECT block, by what its FROM has turned out to be. Subqueries that read nothing of its rows run here
// and now, so that keys and indexes can use what they give.

StreamPtr select_over_table(const QueryContext& queries, const SelectStmt& select, const TableSchema& table,
                            RowOrder order = RowOrder::OfPath);

StreamPtr select_over_joins(const QueryContext& queries, const SelectStmt& select);

StreamPtr select_over_stream(const QueryContext& queries, const SelectStmt& select, StreamPtr source);

}  // namespace vorlane
