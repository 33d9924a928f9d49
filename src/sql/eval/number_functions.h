#pragma once

#include <span>

#include "sql/eval/eval.h"

namespace vorlane {

// The SQL functions of numbers. The caller has checked the number of arguments and answered the NULLs that
// give NULL.

Value sql_abs(std::span<const Value> arguments, const StatementContext& context);
Value sql_sign(std::span<const Value> arguments, const StatementContext& context);
Value sql_ceil(std::span<const Value> arguments, const StatementContext& context);
Value sql_floor(std::span<const Value> arguments, const StatementContext& context);
Value sql_sqrt(std::span<const Value> arguments, const StatementContext& context);
Value sql_round(std::span<const Value> arguments, const StatementContext& context);
Value sql_random(std::span<const Value> arguments, const StatementContext& context);

// These choose one of their arguments, comparing texts under the collation.
Value sql_greatest(std::span<const Value> arguments, Collation collation);  // skip NULLs
Value sql_least(std::span<const Value> arguments, Collation collation);
Value sql_max(std::span<const Value> arguments, Collation collation);
Value sql_min(std::span<const Value> arguments, Collation collation);

}  // namespace vorlane
