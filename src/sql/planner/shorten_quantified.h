#pragma once

#include "base/cancel.h"
#include "sql/tree/expr.h"

namespace vorlane {

// Spares a comparison with ANY or ALL of many known values of one type the walk through them: `= ANY` and
// `<> ALL` become a set, and for the others the least and the greatest values stay. It gives the same for
// every operand. Any other expression stays as it is.
void shorten_quantified(Expr& expr, const CancelFlag* cancel);

}  // namespace vorlane
