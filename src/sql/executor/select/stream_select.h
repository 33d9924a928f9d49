#pragma once

#include <functional>

#include "sql/executor/query_context.h"
#include "sql/tree/query.h"

namespace vorlane {

// Hands the rows of a query to `visit` while they are read, where it makes one of each row of a stored table
// that WHERE lets pass, and neither sorts nor cuts them. False, and nothing has happened, for any other
// query.
bool stream_select(const QueryContext& queries, const SelectQuery& query,
                   const std::function<void(Row&)>& visit);

}  // namespace vorlane
