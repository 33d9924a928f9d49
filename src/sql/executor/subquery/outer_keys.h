#pragma once

#include <vector>

#include "sql/executor/query_context.h"
#include "sql/planner/join_keys.h"

namespace vorlane {

// What a subquery says of its rows and those around it, as the conditions of a join. Its left rows are the
// parameters, among which are the values of the rows around, its right rows those that the scope names:
//
//   WHERE b.day = a.day + 3      look up $1 + 3 among the days
JoinKeys find_outer_keys(const QueryContext& queries, std::vector<Expr> conditions, const ColumnScope& scope);

}  // namespace vorlane
