#pragma once

#include "sql/parser/parser.h"
#include "sql/tree/expr.h"

namespace vorlane {

// Operands with a syntax of their own.

// CAST(x AS type), EXTRACT(year FROM x), TRIM(LEADING '0' FROM x) and their kin, and the functions that are
// called without parentheses, such as CURRENT_DATE.
bool at_special_call(const Parser& parser) noexcept;
Expr parse_special_call(Parser& parser);

// A text behind the name of its type, such as DATE '2024-02-29' or TIME(3) WITH TIME ZONE '10:30'.
bool at_typed_text(const Parser& parser) noexcept;
Expr parse_typed_text(Parser& parser);

// INTERVAL '1 day', INTERVAL '5' DAY; NULL when it is refused.
Value parse_interval(Parser& parser);

// The type behind `::` or AS, to which the operand is cast.
Expr parse_cast_target(Parser& parser, Expr operand);

}  // namespace vorlane
