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

// Binds the plan, and takes that of its paths which counting shows to be the least work. All of them give the
// same rows in the same order, or the same error; of those that are not among the first `limit` in the plan's
// order, any may be left out.
ChosenRead choose_read(Txn& txn, const TableRead& read, const StatementContext& context, uint64_t limit);

// About how many entries it steps over, where it may end after `limit` rows in the plan's order.
uint64_t estimate_read(Txn& txn, const TableRead& read, const StatementContext& context, uint64_t limit);

// About how many rows lie on a path.
uint64_t estimate_rows(Txn& txn, const TableSchema& table, const AccessPath& path);

}  // namespace vorlane
