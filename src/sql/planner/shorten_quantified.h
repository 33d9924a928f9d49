#pragma once

#include "base/cancel.h"
#include "sql/tree/expr.h"

namespace vorlane {

class ColumnRows;

// Spares a comparison with ANY or ALL of many known values of one type the walk through them: `= ANY` and
// `<> ALL` become a set, and for the others the least and the greatest values stay. It gives the same for
// every operand. Any other expression stays as it is.
void shorten_quantified(Expr& expr, const CancelFlag* cancel);

// The comparison with the only column of these rows in the place of its subquery, shortened in the same way.
Expr quantify_over(const QuantifiedExpr& comparison, const ColumnRows& rows, Collation collation,
                   const CancelFlag* cancel);

}  // namespace vorlane
