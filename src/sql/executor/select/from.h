#pragma once

#include "sql/executor/query_context.h"
#include "sql/executor/row_stream.h"
#include "sql/tree/query.h"

namespace vorlane {

// The rows of the item of FROM with this number, which is not LATERAL. Columns that the block does not name
// may be NULL. Fails with `TableNotFound`.
StreamPtr open_source(const QueryContext& queries, const SelectStmt& block, size_t number = 0);

}  // namespace vorlane
