#pragma once

#include "sql/planner/relation.h"
#include "sql/tree/query.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// UNION, INTERSECT or EXCEPT of two results, with the ORDER BY, OFFSET and LIMIT behind it. Names and
// collations are those of the left side, and so is a row that both have. Fails with
// `CompoundColumnCountMismatch`.
Relation execute_set_operation(const CompoundSelect& compound, Relation left, Relation right,
                               const StatementContext& context);

}  // namespace vorlane
