#pragma once

#include <span>

#include "sql/executor/query_context.h"
#include "sql/tree/query.h"
#include "sql/value/batch.h"

namespace vorlane {

// Where the rows of an INSERT go: a table or a view.
class InsertTarget {
 public:
  // Before the first row, also when there is none.
  virtual void begin() {}

  // One row of VALUES, and some rows of a query.
  virtual void insert(std::span<const Expr> values) = 0;
  virtual void insert(const Batch& rows) = 0;

 protected:
  ~InsertTarget() = default;
};

// The rows that an INSERT gives. It never changes, and serves any number of runs. The statement outlives it.
class InsertSource {
 public:
  // Where a row has another number of values than `width`, that is an `InvalidValue`.
  InsertSource(const InsertStmt& insert, size_t width);

  // It is as if all that must be read for them were read first: queries see nothing of what the target does,
  // and when one fails, that is the failure, and nothing has changed. But few rows are held at a time.
  void hand_to(const QueryContext& queries, InsertTarget& target) const;

 private:
  using ListedRows = std::vector<std::vector<Expr>>;

  void hand_listed(const ListedRows& rows, InsertTarget& target) const;
  void hand_selected(const QueryContext& queries, const SelectQuery& query, InsertTarget& target) const;

  const InsertStmt* insert_;
  size_t width_;
  bool lists_subqueries_ = false;
};

}  // namespace vorlane
