#pragma once

#include <optional>
#include <string_view>

#include "sql/executor/query_context.h"
#include "sql/planner/join_plan.h"
#include "sql/planner/table_read.h"
#include "sql/tree/query.h"

namespace vorlane {

// The stored rows behind an item of FROM: those of a table, or of a view or derived table that only leaves
// out some of a table's rows and columns, as SELECT a, b FROM t WHERE ... does.
struct StoredSource {
  TablePtr table;
  const SelectStmt* filter = nullptr;  // null: the item names the table itself
  // The order in which the block around must read the table, so that merging the filter does not change it.
  RowOrder order = RowOrder::OfPath;
};

// Nothing: the item is something else. Fails with `TableNotFound`.
std::optional<StoredSource> find_stored_source(const QueryContext& queries, const FromItem& item);

// A stored source as an item of a join in a block. Nothing where the filter's condition cannot stand beside
// others, or the block reads all columns and the filter does not give them all.
std::optional<JoinItem> find_joined_table(const QueryContext& queries, const SelectStmt& block,
                                          const FromItem& item);

// The block that reads such a filter by a name, as one over the filter's table, whose keys and indexes then
// serve it. Nothing: it reads what the filter does not give, or joining both conditions would change which
// rows fail.
std::optional<SelectStmt> merge_filter(const SelectStmt& filter, const TableSchema& table,
                                       std::string_view name, const SelectStmt& block);

}  // namespace vorlane
