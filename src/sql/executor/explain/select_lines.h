#pragma once

#include <string>
#include <vector>

#include "sql/executor/query_context.h"
#include "sql/tree/query.h"

namespace vorlane {

using PlanLines = std::vector<std::string>;

// What EXPLAIN says of one SELECT block. Of the entries of WITH only the names count. Nothing runs, not even
// a subquery.
PlanLines explain_select(const QueryContext& queries, const SelectStmt& select);

}  // namespace vorlane
