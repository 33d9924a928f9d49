#pragma once

#include <optional>

#include "sql/executor/query_context.h"
#include "sql/tree/expr.h"

namespace vorlane {

// An EXISTS whose tables nothing ties together but the row around it, as one for each table. To look into
// each takes less than to join them:
//
//   before  EXISTS (SELECT 1 FROM topic t, post p WHERE t.creator = v.member AND p.id = v.post)
//   after   EXISTS (SELECT 1 FROM topic t WHERE t.creator = v.member)
//             AND EXISTS (SELECT 1 FROM post p WHERE p.id = v.post)
//
// Nothing where it is no such subquery, or may fail.
std::optional<Expr> split_exists(const QueryContext& queries, const Expr& subquery);

}  // namespace vorlane
