#pragma once

#include <list>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "sql/planner/block_plan.h"
#include "sql/planner/leading_column.h"
#include "sql/planner/nearest_rows.h"
#include "sql/planner/table_read.h"
#include "sql/planner/tree_keys.h"
#include "sql/tree/query.h"

namespace vorlane {

// The column of `keys` by which these values sort. None of them when no tree can lie by that.
uint32_t find_key(const Expr& sorted, const TreeKeys& keys, SuppliedRows supplied);

// The order in which the first rows of a table are the first ones for ORDER BY, whose items sort by these
// columns; any other number stands for something else. Nothing when that comes first.
std::optional<ColumnOrder> find_column_order(const TableSchema& table, std::span<const OrderByItem> order_by,
                                             std::span<const uint32_t> columns);

// The order in which the first rows of a table have the first values of the column. `sees_row_order` is about
// the block.
std::optional<ColumnOrder> find_leading_order(const TableSchema& table, const LeadingColumn& leading,
                                              bool sees_row_order);

// Whether the rows of the source become rows of the result one by one.
bool keeps_rows_apart(const SelectStmt& select);

// Whether its ORDER BY decides between all rows of the table that differ in this column.
bool sorts_by(const SelectStmt& select, const TableSchema& table, ColumnPosition column,
              SuppliedRows supplied);

// Whether the block over all rows gives what it gives over any pieces of them, one after the other.
bool can_run_in_pieces(const SelectStmt& select);

// What slots in the place of subqueries change in the reading of a block's table.
struct SlotReads {
  const Expr* plain_condition;    // what has been taken out of WHERE since it reads no slot; null: nothing
  std::vector<uint32_t> columns;  // that the slots read; some may come twice
};

// The plan of a SELECT block over one table, which has slots in the place of its subqueries. It holds no
// parameter and never changes: any number of threads may run it, any number of times. The table and the block
// outlive it.
struct TableSelect {
  TableSelect(const TableSchema& table, const SelectStmt& select, SuppliedRows supplied,
              RowOrder order = RowOrder::OfPath, const SlotReads* slots = nullptr);

  const SelectStmt& select;
  const RowOrder row_order;
  const Expr* const condition;                      // tested as the rows are read; null: nothing
  const bool is_condition_whole;                    // or else a rest of WHERE reads slots
  const std::vector<ColumnPosition> tested_behind;  // by that rest, and by slots anywhere
  const BlockPlan block;
  const std::vector<ColumnPosition> null_tests;  // of these the block asks only whether they are NULL
  const std::optional<std::vector<ColumnPosition>> columns;  // that the rest of the block reads; nothing: all
  // Where OFFSET and LIMIT tell how many of the rows that pass WHERE it takes: the order in which these are
  // the first.
  const std::optional<ColumnOrder> limited_by;
  const std::optional<NearestOrder> nearest;  // the same where the order is that of a distance
  const TableRead read;
  // Where some of the rows may tell all that is wanted of the groups: the column that leads to these, and the
  // way there.
  const std::optional<LeadingColumn> leading;
  const std::unique_ptr<const TableRead> leading_read;
  // Where the block asks for nothing but MIN and MAX of columns: for each, the read whose first row has it.
  const std::list<TableRead> extremes;
};

}  // namespace vorlane
