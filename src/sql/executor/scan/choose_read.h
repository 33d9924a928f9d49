#pragma once

#include <cstdint>

#include "sql/planner/table_read.h"
#include "txn/txn.h"

namespace vorlane {

// One way to the rows of a TableRead.
struct ChosenRead {
  AccessPath path;
  ScanDirection direction = ScanDirection::Forward;
  // The read ends when so many rows have satisfied the WHERE. Going backward, it also takes those that agree
  // with the last of them in so many leading columns of the key.
  uint64_t limit = UINT64_MAX;
  size_t ordering_key_columns = 0;

  bool reads_first_rows_only = false;
  // Some tree has the order of `first_by`, whether it is read or not.
  bool has_ordering_tree = false;
};

// Binds the plan to the parameters, and takes the path that is the least work. The text of a WHERE does not
// tell which one that is. With an index on chat and one on day:
//
//   WHERE chat = 77 AND day = 5
//
//   by chat       500 entries, the work of 4,000 rows
//   by day     25,000 entries, the work of 200,000 rows
//
// For each entry names a row, and to look that up takes as long as reading eight in order. How many entries
// there are is estimated by two descents of the tree.
//
// An estimate never shows in the result: all paths give the same rows in the same order, or the same error.
// Only of the rows that are not among the first `limit` in the plan's order, any may be left out.
// `work_behind` is what the statement does with each row, as far as that takes long. With more than any read
// takes, the first rows are read if a tree has their order.
inline constexpr uint64_t kMoreThanAnyRead = uint64_t{1} << 32;
ChosenRead choose_read(Txn& txn, const TableRead& read, const StatementContext& context, uint64_t limit,
                       uint64_t work_behind = 0);

// About how many entries it steps over, where it may end after `limit` rows in the plan's order.
uint64_t estimate_read(Txn& txn, const TableRead& read, const StatementContext& context, uint64_t limit);
// The same for all rows of a table that satisfy a condition. Null: for all that there are.
uint64_t estimate_read(Txn& txn, const TableSchema& table, const Expr* where,
                       const StatementContext& context);
// What it takes to read these. A short index may be no short way: its rows are looked up, and sorted by key.
uint64_t work_to_read(Txn& txn, const TableSchema& table, const Expr* where, const StatementContext& context);

// What it takes to fetch a row for the WHERE: nothing unless that reads a long value.
uint64_t work_to_test(Txn& txn, const TableRead& read);

// About how many rows lie on a path.
uint64_t estimate_rows(Txn& txn, const TableSchema& table, const AccessPath& path);

}  // namespace vorlane
