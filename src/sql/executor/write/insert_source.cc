#include "sql/executor/write/insert_source.h"

#include <fmt/format.h>

#include <exception>
#include <optional>
#include <utility>

#include "base/eager.h"
#include "sql/executor/query.h"
#include "sql/executor/subquery/subquery_slots.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "sql/value/column_rows.h"
#include "sql/value/sql_error.h"
#include "txn/freezable_txn.h"

namespace vorlane {
namespace {

// The rows of VALUES with the results of their subqueries, which see nothing of what the statement inserts.
std::vector<std::vector<Expr>> run_subqueries(const QueryContext& queries,
                                              std::vector<std::vector<Expr>> rows) {
  const auto run = [&](Expr& value) {
    if (expr_has_subquery(value)) value = evaluate_subqueries(queries, std::move(value));
  };
  for_each_child(rows, run);
  return rows;
}

// Takes the rows of a query to the target. A small result waits for its end, since while the query is kept
// from seeing what is written, each page that changes is copied. A large one flows through.
class SelectedRows {
 public:
  SelectedRows(WriteTxn& txn, FreezableTxn& read, size_t width, InsertTarget& target)
      : txn_(txn), read_(read), target_(target), waiting_(width) {}

  void take(const Batch& rows) {
    if (before_flow_) return unless_failed([&] { target_.insert(rows); });
    waiting_.append(rows);
    if (waiting_.size() < kMostWaitingRows && waiting_.bytes() < kMostWaitingBytes) return;
    read_.freeze();
    before_flow_ = txn_.set_savepoint();
    unless_failed([&] { insert_waiting(); });
  }

  // One of the two at the end: when the query has given all its rows, and when it has failed.
  void finish() {
    if (failure_) std::rethrow_exception(failure_);
    if (before_flow_)
      txn_.release(*before_flow_);
    else
      insert_waiting();
  }
  void take_back() {
    if (before_flow_) txn_.roll_back_to(*before_flow_);
  }

 private:
  static constexpr size_t kMostWaitingRows = unless_eager(8 * kBatchSize, 4);
  static constexpr size_t kMostWaitingBytes = 4 << 20;

  void insert_waiting() {
    target_.begin();
    std::exchange(waiting_, {}).hand_to([&](Batch& rows) {
      target_.insert(rows);
      return true;
    });
  }

  // The query goes on behind a row that is refused: a failure of its own would come first.
  template <class Work>
  void unless_failed(Work work) {
    if (failure_) return;
    try {
      work();
    } catch (const SqlError&) {
      failure_ = std::current_exception();
    }
  }

  WriteTxn& txn_;
  FreezableTxn& read_;  // by the query
  InsertTarget& target_;
  ColumnRows waiting_;
  std::optional<WriteTxn::Savepoint> before_flow_;
  std::exception_ptr failure_;  // of the target
};

}  // namespace

InsertSource::InsertSource(const InsertStmt& insert, size_t width) : insert_(&insert), width_(width) {
  if (const auto* rows = std::get_if<ListedRows>(&insert.source))
    lists_subqueries_ = any_child(*rows, expr_has_subquery);
}

void InsertSource::hand_to(const QueryContext& queries, InsertTarget& target) const {
  const auto* rows = std::get_if<ListedRows>(&insert_->source);
  if (rows == nullptr)
    hand_selected(queries, std::get<SelectQuery>(insert_->source), target);
  else if (lists_subqueries_)
    hand_listed(run_subqueries(queries, *rows), target);
  else
    hand_listed(*rows, target);
}

void InsertSource::hand_listed(const ListedRows& rows, InsertTarget& target) const {
  target.begin();
  for (const std::vector<Expr>& values : rows) {
    if (values.size() != width_)
      throw invalid_value(fmt::format("expected {} values, got {}", width_, values.size()));
    target.insert(values);
  }
}

void InsertSource::hand_selected(const QueryContext& queries, const SelectQuery& query,
                                 InsertTarget& target) const {
  FreezableTxn read(queries.writer());
  const QueryContext reading = queries.with_txn(read);
  const StreamPtr source = open_query(reading, query);
  if (source->columns.size() != width_)
    throw invalid_value(fmt::format("INSERT ... SELECT column count mismatch: expected {}, got {}", width_,
                                    source->columns.size()));
  SelectedRows rows(queries.writer(), read, width_, target);
  try {
    source->hand_to([&](Batch& batch) {
      rows.take(batch);
      return true;
    });
  } catch (...) {
    rows.take_back();
    throw;
  }
  rows.finish();
}

}  // namespace vorlane
