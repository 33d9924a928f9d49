#pragma once

#include <optional>
#include <utility>

#include "sql/executor/subquery/subquery_slots.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {

// A block or a set operation with what the subqueries in its LIMIT and OFFSET give: these stand outside of
// all rows. It is good for one run. Nothing where there are none.
template <class Query>
std::optional<Query> with_known_window(const QueryContext& queries, const Query& query) {
  if (!any_child(query.limit, expr_has_subquery) && !any_child(query.offset, expr_has_subquery))
    return std::nullopt;
  Query known = query;
  for (std::optional<Expr>* count : {&known.limit, &known.offset})
    if (*count) *count = evaluate_subqueries(queries, *std::move(*count));
  return known;
}

}  // namespace vorlane
