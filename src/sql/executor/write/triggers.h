#pragma once

#include <memory>
#include <vector>

#include "sql/executor/query_context.h"
#include "sql/executor/write/target_row.h"

namespace vorlane {

class SetClause;

// What fires when one thing is done to rows of one table or view. It is found once for a set of rows and
// belongs to whoever has them; where no trigger matches, each call is one comparison.
//
// The context and what the columns belong to outlive it. A call fails with whatever a body fails with, and
// with `Unsupported` where it would be the 33rd firing inside one another.
class Triggers {
 public:
  Triggers() = default;  // none
  // For INSERT or DELETE, and for the UPDATE with this SET.
  Triggers(const QueryContext& queries, const TableSchema& table, TriggerEvent::Kind kind);
  Triggers(const QueryContext& queries, const TableSchema& table, const SetClause& set);
  Triggers(const QueryContext& queries, const ViewDef& view, const std::vector<SourceColumn>& columns,
           const TriggerEvent& event);

  bool empty() const noexcept { return matching_ == nullptr; }
  bool fire_before_rows() const noexcept { return fire_before_rows_; }
  bool show_coming_rows() const noexcept { return show_coming_rows_; }  // those that before_statement gets

  // `rows` are those that are going to change, where they are known by now.
  void before_statement(const std::vector<TargetRow>& rows = {}) {
    if (!empty()) fire_before_statement(rows);
  }
  void before_row(const Row* old_row, const Row* new_row) {
    if (!empty()) fire_row(TriggerTiming::Before, old_row, new_row);
  }
  void instead_of_row(const Row* old_row, const Row* new_row) {
    if (!empty()) fire_row(TriggerTiming::InsteadOf, old_row, new_row);
  }
  void after_row(const Row* old_row, const Row* new_row) {
    if (!empty()) fire_row(TriggerTiming::After, old_row, new_row);
  }
  // With the rows that after_row has seen. Then it is ready for another run of the statement.
  void after_statement() {
    if (!empty()) fire_after_statement();
  }

 private:
  class Matching;
  struct Deleter {
    void operator()(Matching* matching) const noexcept;
  };

  void find(const QueryContext& queries, const TableSchema& table, const TriggerEvent& event);
  void fire_before_statement(const std::vector<TargetRow>& rows);
  void fire_row(TriggerTiming timing, const Row* old_row, const Row* new_row);
  void fire_after_statement();

  std::unique_ptr<Matching, Deleter> matching_;
  bool fire_before_rows_ = false;
  bool show_coming_rows_ = false;
};

// Fails with `CannotModifyView` unless an INSTEAD OF trigger lets the view take this kind of change. One for
// UPDATE OF is not enough.
void check_writable(const Catalog& catalog, const ViewDef& view, TriggerEvent::Kind kind,
                    std::string_view written_name);

}  // namespace vorlane
