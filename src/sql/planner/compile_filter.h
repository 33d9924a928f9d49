#pragma once

#include <optional>

#include "sql/encoding/row_reader.h"
#include "sql/tree/expr.h"

namespace vorlane {

// Turns conditions into filters that a scan tests on the stored bytes. Nothing: the condition has another
// form, or could not be tested there with the same result. Filters hold the parameters of one statement.

// A comparison of one column, or of the column plus or minus a literal, with a literal or a parameter.
std::optional<ScanFilter> compile_comparison_filter(const Expr& where, const TableSchema& table,
                                                    const StatementContext& context);

// A column BETWEEN two literals, or NOT.
std::optional<ScanFilter> compile_between_filter(const Expr& where, const TableSchema& table,
                                                 const StatementContext& context);

// Either of them.
std::optional<ScanFilter> compile_where_scan_filter(const Expr& where, const TableSchema& table,
                                                    const StatementContext& context);

// Any WHERE without subqueries: all as filters where each of its parts can be one, else as an expression.
ScanCondition compile_scan_condition(const Expr& where, const TableSchema& table,
                                     const StatementContext& context);

}  // namespace vorlane
