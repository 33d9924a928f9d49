#include "sql/eval/stands_still.h"

#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {

bool stands_still(const Expr& expr, SuppliedRows supplied) {
  return !any_expr(expr, [supplied](const Expr& node) {
    return (needs_row(node) && !supplied.have(node)) || varies_by_call(node);
  });
}

}  // namespace vorlane
