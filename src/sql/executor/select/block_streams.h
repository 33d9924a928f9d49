#pragma once

#include "sql/executor/query_context.h"
#include "sql/executor/row_stream.h"
#include "sql/planner/table_read.h"
#include "sql/tree/query.h"

namespace vorlane {

// Open a SELECT block, in the way that reads least for what its FROM has turned out to be:
//
//   FROM t WHERE id > 5 LIMIT 3            one table: a key leads to the rows, and the third ends the read
//   FROM t JOIN u ON u.id = t.uid          joins: each table is read as far as the others want it
//   FROM (SELECT DISTINCT a FROM t) q      another stream: it hears which rows are wanted, and makes no
//     WHERE a = 5                          others if it can (RowStream::narrow)
//
// Subqueries that read nothing of the block's rows run here and now, so that keys and indexes can use what
// they give.

StreamPtr select_over_table(const QueryContext& queries, const SelectStmt& select, const TableSchema& table,
                            RowOrder order = RowOrder::OfPath);

StreamPtr select_over_stream(const QueryContext& queries, const SelectStmt& select, StreamPtr source);

}  // namespace vorlane
