#pragma once

#include <span>
#include <utility>

#include "sql/eval/bind_names.h"
#include "sql/eval/eval.h"

namespace vorlane {

// Evaluates expressions over the rows of one step of a statement: what stays the same for all of them. Who
// makes it keeps what it refers to.
struct RowEvaluator {
  const StatementContext& context;
  const ColumnScope& scope;
  InputSlotSource* slots = nullptr;  // the results of correlated subqueries; may be null

  // A copy of the expression with its names as positions, to be evaluated for many rows.
  Expr bind(Expr expr) const {
    bind_names(expr, scope, SuppliedRows::of(context));
    return expr;
  }

  Value operator()(const Expr& expr, std::span<const Value> row) const {
    if (const auto column = plain_column(expr); column && *column < row.size()) return row[*column];
    return eval_expr(expr, {.statement = context, .scope = scope, .row = row, .slots = slots});
  }

  const CancelFlag* cancel() const noexcept { return context.cancel; }
};

}  // namespace vorlane
