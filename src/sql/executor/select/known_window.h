#pragma once

#include <memory>
#include <optional>
#include <utility>

#include "sql/executor/row_stream.h"
#include "sql/executor/subquery/subquery_slots.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {

// Opens a block or a set operation with what the subqueries in its LIMIT and OFFSET give: these stand outside
// of all rows. That is good for one run. Null where there are none.
template <class Query>
StreamPtr open_with_known_window(const QueryContext& queries, const Query& query,
                                 StreamPtr (*open)(const QueryContext&, const Query&)) {
  if (!any_child(query.limit, expr_has_subquery) && !any_child(query.offset, expr_has_subquery))
    return nullptr;
  const auto known = std::make_shared<Query>(query);
  for (std::optional<Expr>* count : {&known->limit, &known->offset})
    if (*count) *count = evaluate_subqueries(queries, *std::move(*count));
  StreamPtr stream = open(queries, *known);
  stream->keep_alive(known, Lasts::OneRun);
  return stream;
}

}  // namespace vorlane
