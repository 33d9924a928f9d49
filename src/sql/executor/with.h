#pragma once

#include "sql/executor/query_context.h"
#include "sql/parser/query.h"

namespace vorlane {

// The context for the body of a query with a WITH clause: its entries run in the order in which they are
// written, each sees those before it, and those that change data do so here and now.
QueryContext execute_ctes(const QueryContext& context, const SelectQuery& query);

}  // namespace vorlane
