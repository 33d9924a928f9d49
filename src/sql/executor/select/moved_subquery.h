#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "sql/executor/query_context.h"
#include "sql/executor/subquery/outer_row.h"
#include "sql/tree/query.h"

namespace vorlane {

// Lets a subquery in the WHERE of a view stand in the block around, which calls the view `name`:
//
//   before  SELECT 1 FROM payment p WHERE p.bill = b.id     within the view `late`, over `bill b`
//   after   SELECT 1 FROM payment p WHERE p.bill = l.id     in a block over `late l`
//
// `row` is that of the view's sources, and `column_at` gives what the block calls one of its columns. False:
// the subquery would read something else there.
bool move_out_of_view(SelectStmt& subquery, const OuterRow& row, const QueryContext& inside,
                      const QueryContext& outside, std::string_view name,
                      const std::function<Expr(uint32_t position)>& column_at);

}  // namespace vorlane
