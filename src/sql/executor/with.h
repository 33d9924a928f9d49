#pragma once

#include <optional>

#include "sql/executor/query_context.h"
#include "sql/tree/query.h"

namespace vorlane {

// The context for the body of a query with a WITH clause: its entries run in the order in which they are
// written, each sees those before it, and those that change data do so here and now.
QueryContext execute_ctes(const QueryContext& queries, const SelectQuery& query);

// The query with derived tables in the place of those entries that only one block reads, and can read while
// their rows come. Nothing when there is none.
std::optional<SelectQuery> derive_ctes(const SelectQuery& query);

}  // namespace vorlane
