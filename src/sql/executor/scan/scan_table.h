#pragma once

#include <cstdint>
#include <optional>
#include <utility>
#include <vector>

#include "sql/executor/scan/path_rows.h"
#include "sql/planner/compile_filter.h"

namespace vorlane {

// What a statement wants of one table.
struct TableRead {
  const Expr* where = nullptr;                         // null: every row
  std::optional<std::vector<ColumnPosition>> columns;  // nothing: all; any other one is NULL in the rows
  uint64_t limit = UINT64_MAX;                         // how many rows, at least 1
  bool first_by_key = false;                           // the limit means the first by primary key
  bool in_key_order = false;                           // the rows must come in the order of their keys
};

// Calls `visit(found, row)` for each row that satisfies the WHERE: where it is stored, and a Row as wide as
// the table, which may be moved away. The tree must not change meanwhile.
template <class Visit>
void scan_stored_rows(Txn& txn, const TableSchema& table, TableRead read, const StatementContext& context,
                      Visit&& visit) {
  AccessPath path = plan_table_access(table, read.where, context);
  path.keeps_key_order |= read.in_key_order;
  if (read.first_by_key && !follows_key_order(path, table)) read.limit = UINT64_MAX;
  PathRows rows(txn, table, std::move(path));
  ScanCondition condition;
  if (read.where != nullptr && !rows.answer_where())
    condition = compile_scan_condition(*read.where, table, context);
  const RowReader reader(table, std::move(condition), std::move(read.columns));
  Row row;
  for (uint64_t count = 0; count < read.limit && rows.next();) {
    if (!reader.read(rows.key(), rows.row(), row, context)) continue;
    visit(std::as_const(rows), row);
    ++count;
  }
}

// The same with the row's key in the table's tree: `visit(key, row)`.
template <class Visit>
void scan_table(Txn& txn, const TableSchema& table, TableRead read, const StatementContext& context,
                Visit&& visit) {
  scan_stored_rows(txn, table, std::move(read), context,
                   [&](const PathRows& found, Row& row) { visit(found.key(), row); });
}

}  // namespace vorlane
