#pragma once

#include "sql/tree/walk.h"

namespace vorlane {

// Puts something else in the place of each column of an expression that knows its columns by position.
template <class Replace>
void replace_columns(Expr& expr, const Replace& replace) {
  if (const auto* column = expr.as<InputRefExpr>())
    expr = replace(*column);
  else
    for_each_child(expr, [&](Expr& child) { replace_columns(child, replace); });
}

}  // namespace vorlane
