#pragma once

#include "sql/executor/row_stream.h"
#include "sql/tree/query.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// Whether the rows of its right side simply follow those of the left one.
inline bool only_appends(const CompoundSelect& compound) noexcept {
  return compound.op == SetOp::Union && compound.all && compound.order_by.empty();
}

// UNION, INTERSECT or EXCEPT of two queries, with the ORDER BY, OFFSET and LIMIT behind it. Names and
// collations are those of the left side, and so is a row that both have. Fails with
// `CompoundColumnCountMismatch`.
StreamPtr open_set_operation(const CompoundSelect& compound, StreamPtr left, StreamPtr right,
                             const StatementContext& context);

}  // namespace vorlane
