#include "sql/executor/write/update.h"

#include <memory>
#include <utility>

#include "sql/executor/subquery/subquery_slots.h"
#include "sql/executor/write/narrow_change.h"
#include "sql/executor/write/view_changes.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "txn/read_txn.h"

namespace vorlane {
namespace {

// An UPDATE of one table, which may run any number of times. All that it is given outlives it.
class Update {
 public:
  Update(const QueryContext& queries, const UpdatePlan& plan)
      : queries_(queries),
        plan_(plan),
        table_(queries, *plan.table),
        triggers_(queries, *plan.table, plan.set),
        mutation_(queries, table_) {
    if (plan.returning) mutation_.keep_rows();
  }

  Outcome run() {
    if (plan_.search.finds_narrow_rows() && table_.updates_unseen(plan_.set, triggers_))
      return {update_narrow_rows(queries_, table_, plan_.search, plan_.set)};
    std::vector<TargetRow> rows = plan_.search.find(queries_, table_);
    const Unseen unseen = table_.updates_unseen(plan_.set, triggers_) ? Unseen::Changes : Unseen::None;
    MutationResult changed;
    table_.let_entries_wait(unseen, rows.size(), [&] { changed = change(std::move(rows)); });
    mutation_.check_orphans();
    return make_outcome(changed, plan_.returning, queries_.context);
  }

 private:
  // The values of SET must make sense only where there is a row.
  MutationResult change(std::vector<TargetRow> rows) {
    if (plan_.set_has_subquery && !rows.empty()) return change_with_subqueries(std::move(rows));
    return mutation_.update(plan_.set, std::move(rows), triggers_);
  }

  // They see everything as it was before the first change.
  MutationResult change_with_subqueries(std::vector<TargetRow> rows) {
    const std::unique_ptr<ReadTxn> reader = queries_.writer().reader();
    const QueryContext before = queries_.with_txn(*reader);
    const OuterRow row = plan_.search.outer_row();
    SubquerySlots slots(before, row);
    std::vector<Assignment> assignments = plan_.assignments;
    for (Assignment& assignment : assignments) slots.prepare(assignment.value);
    return mutation_.update(SetClause(table_.schema(), assignments, &slots), std::move(rows), triggers_);
  }

  const QueryContext& queries_;
  const UpdatePlan& plan_;
  ChangedTable table_;
  Triggers triggers_;
  RowMutation mutation_;
};

}  // namespace

UpdatePlan::UpdatePlan(TablePtr target, const UpdateStmt& update, SuppliedRows supplied)
    : table(std::move(target)),
      assignments(update.assignments),
      set(*table, assignments),
      set_has_subquery(any_child(assignments, expr_has_subquery)),
      search(*table, update.table, update.where_clause,
             update.returning ? std::nullopt : columns_read_by_update(*table, assignments, set), supplied),
      returning(plan_returning(*table, update.returning)) {}

Outcome execute_update(const QueryContext& queries, const UpdateStmt& update) {
  return prepare_update(queries, update)();
}

Outcome run_update(const QueryContext& queries, const UpdatePlan& plan) {
  return Update(queries, plan).run();
}

PreparedChange prepare_update(const QueryContext& queries, const UpdateStmt& update) {
  const ChangeTarget target = find_target(queries.catalog, update.table);
  if (target.view != nullptr)
    return [&, view = target.view] { return update_through_view(queries, *view, update); };
  const auto plan =
      std::make_shared<const UpdatePlan>(target.table, update, SuppliedRows::of(queries.context));
  return [plan, prepared = std::make_shared<Update>(queries, *plan)] { return prepared->run(); };
}

}  // namespace vorlane
