#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "sql/tree/expr.h"
#include "sql/tree/functions.h"

namespace vorlane {

// What an expression holds that some place cannot take: a stored definition must give the same value for the
// same row at any time, in any session, and a RETURNING list sees one row at a time. Names of functions are
// expected in upper case, as the parser leaves them.

bool is_aggregate_function(std::string_view name, size_t argument_count) noexcept;

// Neither looks into subqueries.
bool expr_contains_aggregate(const Expr& expr);
bool expr_contains_aggregate_or_window(const Expr& expr);

// Whether the node is the name of a column.
inline bool is_name(const Expr& expr) noexcept {
  return expr.as<ColumnExpr>() || expr.as<QualifiedColumnExpr>();
}

// Whether the node itself has a subquery.
bool is_subquery(const Expr& expr);
// Whether there is a subquery at any depth.
bool expr_has_subquery(const Expr& expr);
bool expr_has_parameter(const Expr& expr);
// Whether the node is a parameter that stands for a column of a row around its query.
bool is_outer_value(const Expr& expr) noexcept;

// Whether the node itself, a call or an operator, reads this beside its operands, or what changes more often.
// With `ClockForNow`, whether it may read anything: a text that is not known yet may turn out to be 'now'.
bool node_reads(const Expr& node, Reads least);
// Whether the node is a call that may give another value tomorrow for the same arguments.
bool is_volatile(const Expr& node);
// Whether it may do so while a statement runs.
bool varies_by_call(const Expr& node);
// The first node that reads this or what changes more often, subqueries included. Null when none does.
const Expr* find_reader(const Expr& expr, Reads least);

// The type that an expression has whatever its row, where its outermost node tells.
std::optional<DataType> static_type(const Expr& expr);

// Whether its value is a truth value or NULL, as AND wants it.
bool gives_boolean(const Expr& expr);

// Whether the node itself, not one below it, has a value only beside a row.
bool needs_row(const Expr& expr);

// Whether it has one value for the same parameters, in any statement. `stands_still` tells what has one only
// while a statement runs.
bool expr_is_constant(const Expr& expr);

// Whether a window function must run before the expression can be evaluated. IN, BETWEEN, LIKE, COLLATE,
// FILTER and subqueries are not looked into.
bool expr_contains_window_function(const Expr& expr);

// These say what is wrong with the expression, as the text of an `Unsupported` error; `context` names the
// place in it. None when nothing is.
std::optional<std::string> check_aggregates_and_windows(const Expr& expr, std::string_view context);
std::optional<std::string> check_volatile_and_time_zone(const Expr& expr, std::string_view context);
std::optional<std::string> check_partial_predicate(const Expr& expr);

}  // namespace vorlane
