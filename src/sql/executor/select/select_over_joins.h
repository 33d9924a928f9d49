#pragma once

#include "sql/executor/query_context.h"
#include "sql/executor/row_stream.h"
#include "sql/tree/query.h"

namespace vorlane {

// Opens a block that joins the items of its FROM. What it needs of them, and in which order, each run finds
// out (PlannedJoin). Where LIMIT may be reached soon, no run trusts an estimate:
//
//   SELECT b.id, c.name FROM bill b JOIN client c ON c.id = b.client WHERE c.city = 'Lyon'
//   ORDER BY b.day DESC LIMIT 20
//
// The newest 80 bills may have 20 clients in Lyon, or all of these may have bought years ago. So the first
// rows and all rows have their turns, each with more work than the last one, until one comes to its end.
StreamPtr select_over_joins(const QueryContext& queries, const SelectStmt& select);

}  // namespace vorlane
