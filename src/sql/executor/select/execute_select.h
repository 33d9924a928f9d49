#pragma once

#include "sql/executor/query_context.h"
#include "sql/executor/row_stream.h"
#include "sql/tree/query.h"

namespace vorlane {

// Opens one SELECT block: finds out what FROM names and chooses how the rows are made.
StreamPtr open_select(const QueryContext& queries, const SelectStmt& select);

inline Relation execute_select(const QueryContext& queries, const SelectStmt& select) {
  return read_all(open_select(queries, select));
}

}  // namespace vorlane
