#pragma once

#include "sql/eval/bind_names.h"

namespace vorlane {

// Whether an expression has one value while a statement runs. It may read parameters, the clock and the time
// zone, and these rows: OLD and NEW stay the same while the body of a trigger runs. The value is good for no
// other run; that is what `expr_is_constant` tells.
bool stands_still(const Expr& expr, SuppliedRows supplied);

}  // namespace vorlane
