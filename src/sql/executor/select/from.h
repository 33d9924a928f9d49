#pragma once

#include "sql/executor/query_context.h"
#include "sql/executor/row_stream.h"
#include "sql/tree/query.h"

namespace vorlane {

// The rows of an item of FROM, which is not LATERAL. Fails with `TableNotFound`.
StreamPtr open_source(const QueryContext& queries, const FromItem& item);

}  // namespace vorlane
