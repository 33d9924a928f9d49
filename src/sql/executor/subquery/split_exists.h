#pragma once

#include <optional>

#include "sql/executor/query_context.h"
#include "sql/tree/expr.h"

namespace vorlane {

// An EXISTS over joined sources of which only the row around it says something in common. Together they would
// make all pairs for each row, so each is asked alone:
//
//   before  EXISTS (SELECT 1 FROM mark m JOIN school s ON s.id = c.school WHERE m.course = c.id)
//   after   CASE WHEN EXISTS (SELECT 1 FROM mark m WHERE m.course = c.id)
//                THEN EXISTS (SELECT 1 FROM school s WHERE s.id = c.school) ELSE FALSE END
//
// Nothing: the expression is something else, or another row might fail.
std::optional<Expr> split_exists(const QueryContext& queries, const Expr& expr);

}  // namespace vorlane
