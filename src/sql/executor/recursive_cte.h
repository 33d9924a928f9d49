#pragma once

#include "sql/executor/query_context.h"
#include "sql/tree/query.h"

namespace vorlane {

// The rows of the left side of its UNION, and then of the right side over and over, each time with the rows
// that the last time has added under the entry's name, until no new row comes. At most 9,999 times may add
// rows.
Relation execute_recursive_cte(const QueryContext& queries, const CteDefinition& cte);

// Gives the columns the names behind the entry's own, when it has some. Fails with `CteColumnAliasMismatch`.
void rename_columns(Relation& relation, const CteDefinition& cte);

}  // namespace vorlane
