#include "sql/eval/stands_still.h"

#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {

bool stands_still(const Expr& expr, SuppliedRows supplied) {
  const auto varies = [&](const Expr& node) { return needs_row(node) && !supplied.have(node); };
  return !any_expr(expr, varies) && !expr_changes_with_call(expr);
}

}  // namespace vorlane
