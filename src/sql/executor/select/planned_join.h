#pragma once

#include <optional>

#include "sql/executor/query_context.h"
#include "sql/parser/query.h"
#include "sql/planner/relation.h"

namespace vorlane {

// The joined rows of a block, in the columns that the rest of it reads.
struct JoinedRows {
  Relation relation;
  ColumnScope scope;          // finds in `relation` what the block's names mean
  std::optional<Expr> where;  // what is left of its WHERE
};

// Joins the items of FROM as JoinPlan says: the rows, their order and the result of the block are those that
// `join_sources` gives. Nothing: the plan does not serve the block.
std::optional<JoinedRows> join_as_planned(const QueryContext& context, const SelectStmt& select);

}  // namespace vorlane
