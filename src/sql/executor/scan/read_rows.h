#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "sql/planner/table_read.h"
#include "sql/value/column_rows.h"
#include "txn/txn.h"

namespace vorlane {

// Hands the rows that satisfy the WHERE to the sink, as `TableScan::hand_to` does.
void read_rows(Txn& txn, const TableRead& read, const StatementContext& context, const BatchSink& sink);

// The same where the WHERE names one row by its key (`TableRead::bind_key`): there is no path to choose,
// nothing to test and nothing to read ahead.
void read_named_row(Txn& txn, const TableRead& read, std::string_view key, const StatementContext& context,
                    const BatchSink& sink);

// The same for many such keys. Those that have a row give it in their order, until the rows are too long to
// keep.
struct NamedRows {
  ColumnRows rows;
  std::vector<uint32_t> key_of_row = {};  // its number in the list
};
NamedRows read_named_rows(Txn& txn, const TableRead& read, const RowKeys& keys,
                          const StatementContext& context);

}  // namespace vorlane
