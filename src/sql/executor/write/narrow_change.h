#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "sql/executor/write/targets.h"

namespace vorlane {

// An UPDATE or DELETE whose rows nobody needs whole. Only some of their columns are read, and what is kept of
// them until the first one is written lies in columns.

// Whether the table's keys, indexes, CHECKs and generated columns do without the rows that `set` changes.
// Whether triggers and other tables do, the ChangedTable knows.
bool changes_cells_only(const TableSchema& table, const SetClause& set);

// The columns that it must read. Nothing when whole rows are wanted.
std::optional<std::vector<ColumnPosition>> columns_read_by_update(const TableSchema& table,
                                                                  const UpdateStmt& update,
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
