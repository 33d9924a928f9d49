#pragma once

#include "sql/schema/table_schema.h"
#include "sql/tree/expr.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// Conditions that compare one stored column of a table with constants of its kind. EXPLAIN names some blocks
// by them.

// Whether the column is the same in all rows that were written before it was added.
bool has_one_default(const TableColumn& column, const TableSchema& table, const StatementContext& context);

// The column, or the column plus or minus a literal, is compared with a literal or a parameter.
bool is_simple_comparison(const Expr& where, const TableSchema& table, const StatementContext& context);

// That, or the column is BETWEEN two literals, or NOT.
bool is_simple_condition(const Expr& where, const TableSchema& table, const StatementContext& context);

// An expression over a row of the table as one run evaluates it: names have become positions, and the
// constants are worked out. With a search in it, it is good for no other row around the query.
Expr bind_to_run(Expr expr, const TableSchema& table, const StatementContext& context);

}  // namespace vorlane
