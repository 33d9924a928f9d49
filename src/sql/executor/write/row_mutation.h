#pragma once

#include <tsl/robin_map.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "sql/executor/write/returning.h"
#include "sql/executor/write/set_clause.h"
#include "sql/schema/catalog.h"
#include "sql/value/statement_context.h"
#include "txn/write_txn.h"

namespace vorlane {

class ForeignKeyCheck;
class ReferringRows;

// A row that a statement is going to change.
struct TargetRow {
  std::string key;  // in the tree of its table
  Row old_row;
  std::optional<Row> new_row;  // nothing yet, or for good when the row is deleted
};

// What came of it. The rows are there when somebody asked for them.
struct MutationResult {
  uint64_t count = 0;
  std::vector<ChangedRow> rows;
};

// Changes rows for one statement, and with them the rows that refer to them by foreign keys, if their actions
// say so: these are done, to any depth, before the next row has its turn.
//
// A row that was changed since the statement read it is changed as it then is, and one that is gone is passed
// over. A failure leaves in the transaction what was done before it.
class RowMutation {
 public:
  RowMutation(WriteTxn& txn, const Catalog& catalog, const StatementContext& context);
  ~RowMutation();
  RowMutation(const RowMutation&) = delete;
  RowMutation& operator=(const RowMutation&) = delete;

  // From now on the results have the rows, too.
  void keep_rows() noexcept { keeps_rows_ = true; }

  // All new rows are worked out before the first one is written.
  MutationResult update(const TableSchema& table, const SetClause& set, std::vector<TargetRow> rows);
  MutationResult remove(const TableSchema& table, std::vector<TargetRow> rows);

  // For a new row that `set` has made already, with more in sight than the old one.
  MutationResult replace(const TableSchema& table, const SetClause& set, TargetRow row);

  // At the end of the statement: whoever refers by a NO ACTION key to a row that was changed must have found
  // another parent. Fails with `ForeignKeyViolation`.
  void check_orphans();

 private:
  struct ChangedTable;
  struct Batch;
  struct Orphans {
    ReferringRows* rows;
    Row parent;  // as it was
  };

  ChangedTable& open(const TableSchema& table);
  std::vector<TargetRow> read_rows(const TableSchema& table, const std::vector<std::string>& keys);
  Batch make_batch(const TableSchema& table, const SetClause* set, std::vector<TargetRow> rows);

  MutationResult run(Batch statement_rows);
  void write_row(Batch& batch);
  bool refresh(const Batch& batch, TargetRow& row);
  std::optional<Batch> take_followers(Batch& batch);
  void add_to_result(Batch& batch, MutationResult& result);

  WriteTxn& txn_;
  const Catalog& catalog_;
  const StatementContext& context_;
  tsl::robin_map<const TableSchema*, std::unique_ptr<ChangedTable>> tables_;
  std::vector<Orphans> orphans_;
  bool keeps_rows_ = false;
};

}  // namespace vorlane
