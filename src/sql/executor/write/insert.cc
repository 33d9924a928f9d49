#include "sql/executor/write/insert.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "sql/executor/write/insert_row.h"
#include "sql/executor/write/on_conflict.h"
#include "sql/executor/write/targets.h"
#include "sql/executor/write/view_changes.h"

namespace vorlane {
namespace {

// An INSERT into one table, which may run any number of times. All that it is given outlives it.
class Insertion final : private InsertTarget {
 public:
  Insertion(const QueryContext& queries, const InsertPlan& plan)
      : queries_(queries),
        plan_(plan),
        builder_(plan, queries.context),
        table_(queries, *plan.table),
        triggers_(queries, *plan.table, TriggerEvent::Insert),
        row_(plan.table->columns.size()) {
    if (!plan.on_conflict) return;
    conflicts_.emplace(queries, table_, *plan.on_conflict);
    if (plan.returning) conflicts_->keep_rows();
  }

  Outcome run() {
    const Unseen unseen = conflicts_ || !triggers_.empty() ? Unseen::None : Unseen::Changes;
    table_.let_entries_wait(unseen, 0, [this] { plan_.source.hand_to(queries_, *this); });
    if (conflicts_) conflicts_->update_triggers().after_statement();
    triggers_.after_statement();
    if (conflicts_) conflicts_->finish();
    return make_outcome(std::exchange(result_, {}), plan_.returning, queries_.context);
  }

 private:
  void begin() override {
    triggers_.before_statement();
    if (conflicts_) conflicts_->update_triggers().before_statement();
  }

  void insert(std::span<const Expr> values) override {
    poll_cancel(queries_.cancel());
    builder_.build(values, row_);
    insert_row();
  }

  void insert(const Batch& rows) override {
    for (const uint16_t place : rows.rows) {
      poll_cancel(queries_.cancel());
      builder_.build(rows, place, row_);
      insert_row();
    }
  }

  void insert_row() {
    if (!conflicts_)
      table_.insert(row_, triggers_);
    else if (std::optional<MutationResult> instead = conflicts_->insert(row_, triggers_))
      return add_to_result(*std::move(instead));
    ++result_.count;
    if (plan_.returning) result_.rows.push_back({std::nullopt, row_});
  }

  void add_to_result(MutationResult updated) {
    result_.count += updated.count;
    std::ranges::move(updated.rows, std::back_inserter(result_.rows));
  }

  const QueryContext& queries_;
  const InsertPlan& plan_;
  const RowBuilder builder_;
  ChangedTable table_;
  Triggers triggers_;
  std::optional<ConflictHandler> conflicts_;

  Row row_;  // the new one
  MutationResult result_;
};

}  // namespace

Outcome execute_insert(const QueryContext& queries, const InsertStmt& insert) {
  return prepare_insert(queries, insert)();
}

Outcome run_insert(const QueryContext& queries, const InsertPlan& plan) {
  return Insertion(queries, plan).run();
}

PreparedChange prepare_insert(const QueryContext& queries, const InsertStmt& insert) {
  const ChangeTarget target = find_target(queries.catalog, insert.table);
  if (target.view != nullptr)
    return [&, view = target.view] { return insert_through_view(queries, *view, insert); };
  const auto plan = std::make_shared<const InsertPlan>(plan_insert(target.table, insert));
  return [plan, insertion = std::make_shared<Insertion>(queries, *plan)] { return insertion->run(); };
}

}  // namespace vorlane
