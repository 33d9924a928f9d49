#include "sql/eval/bind_names.h"

#include "base/ascii.h"
#include "sql/eval/comparison.h"
#include "sql/eval/functions.h"
#include "sql/tree/walk.h"

namespace vorlane {

bool SuppliedRows::have(const Expr& expr) const noexcept {
  const auto* column = expr.as<QualifiedColumnExpr>();
  if (column == nullptr) return false;
  const auto is_of = [&](std::string_view row) { return equals_ignore_case(column->table, row); };
  return (old_and_new && (is_of("old") || is_of("new"))) || (excluded && is_of("excluded"));
}

uint32_t named_position(const Expr& expr, const ColumnScope& scope, SuppliedRows supplied) {
  if (const auto* column = expr.as<ColumnExpr>()) return scope.find(column->name);
  const auto* column = expr.as<QualifiedColumnExpr>();
  if (column == nullptr || supplied.have(expr)) return ColumnScope::kMissing;
  return scope.find_qualified(column->table, column->column);
}

void bind_names(Expr& expr, const ColumnScope& scope, SuppliedRows supplied) {
  if (const uint32_t position = named_position(expr, scope, supplied); position < ColumnScope::kAmbiguous) {
    expr = InputRefExpr{position, scope.collation_of(position)};
    return;
  }
  if (auto* binary = expr.as<BinaryExpr>()) {
    binary->collation = is_comparison(binary->op)
                            ? resolve_comparison_collation(*binary->left, *binary->right, scope)
                            : Collation::Binary;
  } else if (auto* between = expr.as<BetweenExpr>()) {
    between->low_collation = resolve_comparison_collation(*between->operand, *between->low, scope);
    between->high_collation = resolve_comparison_collation(*between->operand, *between->high, scope);
  } else if (auto* function = expr.as<FunctionExpr>()) {
    function->call->function = find_scalar_function(*function->call);
  }
  for_each_child(expr, [&](Expr& child) { bind_names(child, scope, supplied); });
}

}  // namespace vorlane
