#pragma once

#include <optional>
#include <string_view>

#include "sql/schema/table_schema.h"
#include "sql/tree/query.h"

namespace vorlane {

// A block that only leaves out rows and columns of one table: SELECT a, b FROM t WHERE ... Null: it does
// more.
const SelectStmt* find_plain_filter(const SelectBody& body);

// Whether the table has what such a filter selects by name.
bool has_columns(const TableSchema& table, const std::vector<SelectColumn>& columns);

// The block that reads such a filter by a name, as one over the filter's table, whose keys and indexes then
// serve it. Nothing: it reads what the filter does not give, or joining both conditions would change which
// rows fail.
std::optional<SelectStmt> merge_filter(const SelectStmt& filter, std::string_view name,
                                       const SelectStmt& block);

}  // namespace vorlane
