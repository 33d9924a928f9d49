#pragma once

#include <optional>

#include "sql/eval/column_scope.h"
#include "sql/tree/expr.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// Which collation two expressions are compared under: a COLLATE in either one, the left first, else that of a
// column. The result is NoCase or Rtrim; Binary stands for the plain comparison.
Collation resolve_comparison_collation(const Expr& left, const Expr& right, const ColumnScope& scope);
// The same for a node that may know it already.
inline Collation resolve_comparison_collation(ResolvedCollation resolved, const Expr& left, const Expr& right,
                                              const ColumnScope& scope) {
  return resolved ? *resolved : resolve_comparison_collation(left, right, scope);
}

std::optional<Collation> explicit_collation(const Expr& expr);
std::optional<Collation> implicit_collation(const Expr& expr, const ColumnScope& scope);
std::optional<Collation> effective_collation(const Expr& expr, const ColumnScope& scope);

// Two texts compared under a collation; all else by the operator itself.
Value eval_binary_collated(const Value& left, BinOp op, const Value& right, Collation collation,
                           const StatementContext& context);
// Whether `=` is true; a comparison without a result counts as false.
bool eval_equals_collated(const Value& left, const Value& right, Collation collation);

}  // namespace vorlane
