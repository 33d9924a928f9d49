#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <vector>

#include "sql/tree/expr.h"
#include "sql/value/batch.h"
#include "sql/value/sql_error.h"
#include "sql/value/statement_context.h"

namespace vorlane {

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
std::optional<Value> try_constant(const Expr& expr, const StatementContext& context);

// Copies of a column's first values.
std::vector<Value> copy_values(const Column& column, size_t count, const CancelFlag* cancel);

// The value of LIMIT and its like; fails with `TypeMismatch` when it is no INTEGER.
int64_t eval_const_integer(const Expr& expr, const StatementContext& context);

}  // namespace vorlane
