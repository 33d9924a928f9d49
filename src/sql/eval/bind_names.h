#pragma once

#include "sql/eval/column_scope.h"
#include "sql/tree/expr.h"

namespace vorlane {

// Turns the names in an expression into positions of the row that `scope` describes, once for all rows:
// columns, the collations of comparisons, functions. The values stay the same. A name without a column stays
// as it is and fails only when it is evaluated; subqueries are left alone.
void bind_names(Expr& expr, const ColumnScope& scope);

// The position that an expression reads when it is the name of a column of that row and nothing else; else
// ColumnScope::kMissing or kAmbiguous.
uint32_t named_position(const Expr& expr, const ColumnScope& scope);

}  // namespace vorlane
