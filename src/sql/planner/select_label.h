#pragma once

#include <optional>
#include <string_view>

#include "sql/schema/table_schema.h"
#include "sql/tree/query.h"
#include "sql/value/statement_context.h"

namespace vorlane {

// What EXPLAIN calls a block over one table that has a certain shape. People and scripts read these names, so
// a block keeps its own when the executor learns a better way to run it. Fails as running it would when ORDER
// BY names no column of the result, and when the LIMIT or OFFSET that its label depends on is no INTEGER.
std::optional<std::string_view> find_select_label(const SelectStmt& select, const TableSchema& table,
                                                  const StatementContext& context);

// Whether the block asks for nothing but the COUNT(*) of all rows.
bool counts_all_rows(const SelectStmt& select);

// What a block of the shape TOPK SCAN is sorted by; null for any other.
const TableColumn* find_top_column(const SelectStmt& select, const TableSchema& table,
                                   const StatementContext& context);

}  // namespace vorlane
