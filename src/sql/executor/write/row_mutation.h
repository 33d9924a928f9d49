#pragma once

#include <tsl/robin_map.h>

#include <memory>
#include <optional>
#include <vector>

#include "sql/executor/write/changed_table.h"
#include "sql/executor/write/returning.h"
#include "sql/executor/write/set_clause.h"

namespace vorlane {

// Changes rows of a statement's table, and with them the rows that refer to them by foreign keys, if their
// actions say so: these are done, to any depth, before the row's AFTER triggers fire and the next row has its
// turn. The rows that follow one row by one key count as a statement for the triggers of their table.
//
// Rows that are deleted, or follow others, are read when their turn has come, and let go of when it is over.
// One that was changed since the statement read it is changed as it then is, and one that is gone is passed
// over. A failure leaves in the transaction what was done before it.
class RowMutation {
 public:
  RowMutation(const QueryContext& queries, ChangedTable& target)
      : queries_(queries), txn_(queries.writer()), target_(target) {}

  // From now on the results have the rows, too.
  void keep_rows() noexcept { keeps_rows_ = true; }

  // All new rows are worked out before the first one is written. The statement triggers fire around them,
  // also when there is no row.
  MutationResult update(const SetClause& set, std::vector<TargetRow> rows, Triggers& triggers);
  // Of these rows only the keys are known.
  MutationResult remove(std::vector<TargetRow> rows, Triggers& triggers);

  // For a new row that `set` has made already, with more in sight than the old one. Only row triggers fire.
  MutationResult replace(const SetClause& set, TargetRow row, Triggers& triggers);

  // At the end of the statement: whoever refers by a NO ACTION key to a row that was changed must have found
  // another parent. Fails with `ForeignKeyViolation`.
  void check_orphans();

 private:
  struct Batch;
  struct Orphans {
    ReferringRows* rows;
    Row parent;  // the columns to which they refer, as they were
  };

  ChangedTable& open(const TableSchema& table);

  MutationResult run_statement(Batch rows, Triggers& triggers);
  MutationResult run(Batch statement_rows);
  void fire_before_statement(Batch& batch);
  void write_row(Batch& batch);
  bool refresh(const Batch& batch, TargetRow& row);
  std::optional<Batch> take_followers(Batch& batch);
  void finish_row(Batch& batch);
  void add_to_result(TargetRow& row, MutationResult& result) const;

  const QueryContext& queries_;
  WriteTxn& txn_;
  ChangedTable& target_;
  tsl::robin_map<const TableSchema*, std::unique_ptr<ChangedTable>> others_;  // that foreign keys lead to
  std::vector<Orphans> orphans_;
  bool keeps_rows_ = false;
};

}  // namespace vorlane
