#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "sql/executor/write/targets.h"

namespace vorlane {

// An UPDATE or DELETE whose rows nobody needs whole. Only some of their columns are read, and what is kept of
// them until the first one is written lies in columns.

// The columns that it must read. Nothing when the table's keys, indexes, CHECKs or generated columns want
// more. Whether triggers or other tables do, the ChangedTable knows.
std::optional<std::vector<ColumnPosition>> columns_read_by_update(const TableSchema& table,
                                                                  std::span<const Assignment> assignments,
                                                                  const SetClause& set);
std::optional<std::vector<ColumnPosition>> columns_read_by_delete(const TableSchema& table);

// `search` was made for these columns. Both return the number of rows. A value that fails or must not be NULL
// leaves all rows as they were.
uint64_t update_narrow_rows(const QueryContext& queries, ChangedTable& table, const TargetSearch& search,
                            const SetClause& set);
uint64_t remove_narrow_rows(const QueryContext& queries, ChangedTable& table, const TargetSearch& search);

// For a single row, which the context has.
void update_narrow_row(ChangedTable& table, std::string_view key, const SetClause& set,
                       const EvalContext& context);

}  // namespace vorlane
