#pragma once

#include <concepts>
#include <cstdint>
#include <optional>

#include "sql/parser/expr.h"
#include "sql/value/sql_error.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// What planners ask about an expression before they choose a road.

// Whether it has one value for the whole statement, which can be worked out before any row is read.
bool expr_is_constant(const Expr& expr);

// The same for an expression that may also read the clock or the time zone: they stand still while a
// statement runs, but not from one to the next.
bool expr_is_stable(const Expr& expr);

// Whether a window function must run before the expression can be evaluated. IN, BETWEEN, LIKE, COLLATE,
// FILTER and subqueries are not looked into.
bool expr_contains_window_function(const Expr& expr);

// What `compute` gives, or nothing when it fails: a plan then does without the value, and whoever computes it
// for a row reports the failure.
template <std::invocable Compute>
std::optional<Value> try_constant(Compute&& compute) {
  try {
    return compute();
  } catch (const SqlError&) {
    return std::nullopt;
  }
}

// The same for an expression that reads no row.
std::optional<Value> try_constant(const Expr& expr, const StatementContext& statement);

// The value of LIMIT and its like; fails with `TypeMismatch` when it is no INTEGER.
int64_t eval_const_integer(const Expr& expr, const StatementContext& statement);

}  // namespace vorlane
