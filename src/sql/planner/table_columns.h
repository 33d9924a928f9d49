#pragma once

#include <optional>
#include <span>
#include <vector>

#include "sql/eval/bind_names.h"
#include "sql/planner/known_column.h"
#include "sql/planner/source_column.h"
#include "sql/schema/table_schema.h"
#include "sql/tree/query.h"

namespace vorlane {

// The columns of a table as a source of rows. Made once and kept with the schema.
const std::vector<SourceColumn>& source_columns(const TableSchema& table);

std::vector<KnownColumn> known_columns(const TableSchema& table, uint32_t source = 0);

// A table whose columns have other names is none of the catalog's, and ends with its last user. Whoever makes
// one says so here,
void lend(const TablePtr& table);
// and whoever keeps known columns for longer than their plan keeps such tables with them.
std::vector<TablePtr> lent_tables(std::span<const KnownColumn> columns);

// Puts names in the place of positions in a row of the table: indexes are recognised by them.
Expr with_column_names(Expr expr, const TableSchema& table);

// The columns that a SELECT block over the table reads once WHERE has been applied. Nothing when it reads all
// of them.
std::optional<std::vector<ColumnPosition>> find_block_columns(const SelectStmt& select,
                                                              const TableSchema& table,
                                                              SuppliedRows supplied);

// What an item of ORDER BY sorts by in such a block, also where it gives a position. NULL: there is none.
Expr find_sorted_expr(const OrderByItem& item, const SelectStmt& select, const TableSchema& table);

}  // namespace vorlane
