#pragma once

#include "sql/eval/column_scope.h"
#include "sql/tree/expr.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// The rows that an expression sees beside that of its scope. Where nobody supplies one, its name is a name
// like any other, and a source in FROM may have it.
struct SuppliedRows {
  bool old_and_new = false;  // of a row trigger, or in RETURNING
  bool excluded = false;     // of an upsert

  // Those that all expressions of a statement see.
  static SuppliedRows of(const StatementContext& context) noexcept {
    return {.old_and_new = context.trigger_rows != nullptr};
  }
  // For whoever cannot tell yet: the evaluator decides what such names mean.
  static constexpr SuppliedRows any() noexcept { return {.old_and_new = true, .excluded = true}; }

  // Whether the expression is a column of one of them.
  bool have(const Expr& expr) const noexcept;
};

// Turns the names in an expression into positions of the row that `scope` describes, once for all rows:
// columns, the collations of comparisons, functions. The values stay the same. A name without a column stays
// as it is and fails only when it is evaluated; subqueries are left alone.
void bind_names(Expr& expr, const ColumnScope& scope, SuppliedRows supplied = SuppliedRows::any());

// The position that an expression reads when it is the name of a column of that row and nothing else; else
// ColumnScope::kMissing or kAmbiguous.
uint32_t named_position(const Expr& expr, const ColumnScope& scope, SuppliedRows supplied);

}  // namespace vorlane
