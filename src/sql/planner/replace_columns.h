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

// The expression for rows that begin with the column at this position. It reads none before that.
inline Expr counted_from(uint32_t first, Expr expr) {
  replace_columns(
      expr, [&](const InputRefExpr& column) { return InputRefExpr{column.index - first, column.collation}; });
  return expr;
}

}  // namespace vorlane
