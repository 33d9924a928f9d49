#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "sql/executor/row_batch.h"
#include "sql/executor/scan/choose_read.h"
#include "sql/executor/scan/path_rows.h"
#include "sql/planner/table_read.h"

namespace vorlane {

// One run of a TableRead: the rows that satisfy its WHERE, one after the other. The plan and the context
// outlive it, and the table's trees must not change meanwhile.
//
//   for (TableScan scan(txn, read, context); scan.next();) use(scan.key(), scan.decode());
class TableScan {
 public:
  // `limit` is at least 1. The first so many rows in the plan's order are among those that come: no others
  // where the path has that order, but for rows that are equal to the last of them.
  TableScan(Txn& txn, const TableRead& read, const StatementContext& context, uint64_t limit = UINT64_MAX)
      : TableScan(txn, read, choose_read(txn, read, context, limit), context) {}
  TableScan(Txn& txn, const TableRead& read, ChosenRead chosen, const StatementContext& context);

  // Moves to the next row, first of all to the first one.
  bool next() {
    if (left_ == 0) return next_equal();
    while (rows_.next()) {
      if (!passes()) continue;
      if (--left_ == 0 && is_backward()) remember_last();
      return true;
    }
    return false;
  }

  // Whether the rows come against the order of their keys. Who sorts them turns them round first.
  bool is_backward() const noexcept { return direction_ == ScanDirection::Backward; }

  // The row's key in the tree of its table; good until the next move.
  std::string_view key() const noexcept { return rows_.key(); }

  // A Row as wide as the table, which may be moved away.
  Row& decode() {
    reader_.decode(key(), reader_.decodes_row() ? rows_.row() : "", row_, context_);
    return row_;
  }
  // Columns that the plan knows of, to the places that the decoder has for them.
  void decode_with(const ColumnDecoder& decoder, std::span<Value> values) {
    decoder.decode(key(), decoder.reads_row() ? rows_.row() : "", values, context_);
  }

  // Decodes the rows that are left for the sink, until it wants no more.
  void hand_to(const BatchSink& sink);

 private:
  bool passes() { return reader_.passes(key(), reader_.tests_row() ? rows_.row() : "", row_, context_); }
  void remember_last();
  bool next_equal();

  const StatementContext& context_;
  const ScanDirection direction_;
  const size_t ordering_key_columns_;
  PathRows rows_;
  const RowReader reader_;
  uint64_t left_;             // of the limit
  std::string equal_prefix_;  // of the keys of rows that still come when it is reached; empty: there are none
  Row row_;
};

// Plans and runs: calls `visit(key, row)` for each row that satisfies the WHERE.
template <class Visit>
void scan_table(Txn& txn, const TableSchema& table, WantedRows wanted, const StatementContext& context,
                Visit&& visit) {
  const TableRead read(table, std::move(wanted), SuppliedRows::of(context));
  for (TableScan scan(txn, read, context); scan.next();) visit(scan.key(), scan.decode());
}

}  // namespace vorlane
