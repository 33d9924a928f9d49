#pragma once

#include <optional>
#include <string>
#include <vector>

#include "sql/executor/query_context.h"
#include "sql/planner/join_plan.h"
#include "sql/planner/table_read.h"
#include "sql/tree/query.h"

namespace vorlane {

// A column of a table, and what a view calls it.
struct GivenColumn {
  ColumnPosition column;
  std::string name;
};

// The stored rows behind an item of FROM: those of a table, or of a view or derived table that only leaves
// out some of a table's rows and columns, or renames these, as SELECT a AS x, b FROM t WHERE ... does. It may
// compute others that the block around does not read.
struct StoredSource {
  TablePtr table;
  const SelectStmt* filter = nullptr;                  // null: the item names the table itself
  std::optional<std::vector<GivenColumn>> given = {};  // nothing: all columns by their own names
  // The order in which the block around must read the table, so that merging the filter does not change it.
  RowOrder order = RowOrder::OfPath;
};

// Nothing: the item is something else. Fails with `TableNotFound`. `reader` is the block around; null: it
// reads all columns.
std::optional<StoredSource> find_stored_source(const QueryContext& queries, const FromItem& item,
                                               const SelectStmt* reader = nullptr);

// A stored source as an item of a join in a block. Nothing where the filter's condition cannot stand beside
// others, or the block reads all columns and the filter does not give them all.
std::optional<JoinItem> find_joined_table(const QueryContext& queries, const SelectStmt& block,
                                          const FromItem& item);

// A block over a filter as one over its table, whose keys and indexes then serve it. The table has the names
// that the filter gives to its columns, so whatever names one in the block, or in a subquery there, means
// what it meant.
struct MergedFilter {
  TablePtr table;
  SelectStmt block;
};

// Nothing: joining both conditions would change which rows fail.
std::optional<MergedFilter> merge_filter(const StoredSource& source, const SelectStmt& block,
                                         SuppliedRows supplied);

}  // namespace vorlane
