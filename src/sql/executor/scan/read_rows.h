#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "sql/planner/table_read.h"
#include "sql/value/column_rows.h"
#include "txn/txn.h"

namespace vorlane {

// The WHERE of one TableRead with the constants of a statement worked out, for all its runs. The values of
// the rows around a query, which change between them, have their places in it; where a search looks for them,
// it is bound anew. It serves one thread.
class BoundCondition {
 public:
  // The condition is good until the next call.
  const Expr& find(const TableRead& read, const StatementContext& context);

 private:
  std::optional<Expr> own_;
};

// Hands the rows that satisfy the WHERE to the sink, as `TableScan::hand_to` does.
void read_rows(Txn& txn, const TableRead& read, const StatementContext& context, const BatchSink& sink);

// The row that the WHERE names by its key (`TableRead::bind_key`), if it satisfies all of that: there is no
// path to choose, and nothing to read ahead.
void read_named_row(Txn& txn, const TableRead& read, std::string_view key, const StatementContext& context,
                    BoundCondition& condition, const BatchSink& sink);

// The same for many such keys. Those that have a row give it in their order, until the rows are too long to
// keep.
struct NamedRows {
  ColumnRows rows;
  std::vector<uint32_t> key_of_row = {};  // its number in the list
};
NamedRows read_named_rows(Txn& txn, const TableRead& read, const RowKeys& keys,
                          const StatementContext& context);

}  // namespace vorlane
