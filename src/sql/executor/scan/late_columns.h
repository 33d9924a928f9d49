#pragma once

#include <optional>
#include <vector>

#include "sql/planner/table_read.h"
#include "sql/value/batch.h"
#include "txn/txn.h"

namespace vorlane {

// Reads long rows in two steps: first what tells which of them are wanted, then all that is wanted of these.
//
//   SELECT id, data FROM photo p WHERE EXISTS (SELECT 1 FROM tag WHERE photo = p.id AND name = 'sea')
//
// The subquery reads `id` alone. So only that is read of every photo, and `data` of the few that pass.
//
// Where that spares nothing, or columns are computed as they are read, there is one step.
// It serves one run; all that it is given outlives it.
class LateColumns {
 public:
  // `wanted` has this WHERE; `telling` are the columns that tell which of the rows that satisfy it are
  // wanted.
  LateColumns(Txn& txn, const TableRead& wanted, const Expr* where,
              const std::vector<ColumnPosition>& telling, const StatementContext& context);

  bool are_late() const noexcept { return first_step_.has_value(); }

  // Any path that was chosen for `wanted` serves this one, too.
  const TableRead& first_step() const noexcept { return first_step_ ? *first_step_ : wanted_; }

  // Takes rows of the first step, and hands them on as `wanted` gives them. False when the sink wants no
  // more.
  bool pass(Batch& batch, const BatchSink& sink) const;

 private:
  Txn& txn_;
  const TableRead& wanted_;
  const StatementContext& context_;
  std::optional<TableRead> first_step_;  // nothing: there is one step
};

// Those of the rows of a batch, which has at least the columns of the primary key.
RowKeys keys_of_rows(const TableSchema& table, const Batch& batch);

}  // namespace vorlane
