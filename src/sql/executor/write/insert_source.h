#pragma once

#include <span>
#include <vector>

#include "sql/executor/query_context.h"
#include "sql/tree/query.h"

namespace vorlane {

// The rows that one run of an INSERT gives. All that must be read for them is read here, before the first one
// is inserted: it may come from the table itself. The statement outlives it.
class InsertSource {
 public:
  // Where a row has another number of values than `width`, that is an `InvalidValue`.
  InsertSource(const QueryContext& queries, const InsertStmt& insert, size_t width);
  InsertSource(const InsertSource&) = delete;
  InsertSource& operator=(const InsertSource&) = delete;

  // Calls `use` with each row as a span: of the expressions of VALUES, or of the values of a query, which it
  // may move away.
  template <class Use>
  void for_each_row(Use use) {
    Row selected;
    for (size_t row = 0; row < selected_.size(); ++row) {
      selected_.read_row(row, selected);
      use(std::span(selected));
    }
    for (const std::vector<Expr>& values : listed_) {
      if (values.size() != width_) refuse_values(values.size());
      use(std::span(values));
    }
  }

 private:
  [[noreturn]] void refuse_values(size_t count) const;

  const size_t width_;
  ColumnRows selected_;
  std::span<const std::vector<Expr>> listed_;
  std::vector<std::vector<Expr>> with_results_;  // of their subqueries; listed_ then refers to these
};

}  // namespace vorlane
