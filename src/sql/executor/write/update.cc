#include "sql/executor/write/update.h"

#include <memory>
#include <utility>

#include "sql/executor/subquery/subquery_slots.h"
#include "sql/executor/write/targets.h"
#include "sql/executor/write/view_changes.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "txn/read_txn.h"

namespace vorlane {
namespace {

// An UPDATE of one table, which may run any number of times. All that it is given outlives it.
class Update {
 public:
  Update(const QueryContext& queries, const TableSchema& table, const UpdateStmt& update)
      : queries_(queries),
        assignments_(update.assignments),
        set_(table, assignments_),
        set_has_subquery_(any_child(assignments_, expr_has_subquery)),
        table_(queries, table),
        search_(queries, table_, update.table, update.where_clause),
        returning_(plan_returning(table, update.returning)),
        triggers_(queries, table, set_),
        mutation_(queries, table_) {
    if (returning_) mutation_.keep_rows();
  }

  Outcome run() {
    std::vector<TargetRow> rows = search_.find();
    // The values of SET must make sense only where there is a row.
    const MutationResult changed = set_has_subquery_ && !rows.empty()
                                       ? change_with_subqueries(std::move(rows))
                                       : mutation_.update(set_, std::move(rows), triggers_);
    mutation_.check_orphans();
    return make_outcome(changed, returning_, queries_.context);
  }

 private:
  // They see everything as it was before the first change.
  MutationResult change_with_subqueries(std::vector<TargetRow> rows) {
    const std::unique_ptr<ReadTxn> reader = queries_.writer().reader();
    const QueryContext before = queries_.with_txn(*reader);
    const OuterRow row = search_.outer_row();
    SubquerySlots slots(before, row);
    std::vector<Assignment> assignments = assignments_;
    for (Assignment& assignment : assignments) slots.prepare(assignment.value);
    return mutation_.update(SetClause(table_.schema(), assignments, &slots), std::move(rows), triggers_);
  }

  const QueryContext& queries_;
  const std::vector<Assignment>& assignments_;
  const SetClause set_;
  const bool set_has_subquery_;
  ChangedTable table_;
  const TargetSearch search_;
  const std::optional<Returning> returning_;
  Triggers triggers_;
  RowMutation mutation_;
};

}  // namespace

Outcome execute_update(const QueryContext& queries, const UpdateStmt& update) {
  const ChangeTarget target = find_target(queries.catalog, update.table);
  if (target.view != nullptr) return update_through_view(queries, *target.view, update);
  return Update(queries, *target.table, update).run();
}

PreparedChange prepare_update(const QueryContext& queries, const UpdateStmt& update) {
  const ChangeTarget target = find_target(queries.catalog, update.table);
  if (target.view != nullptr) return [&] { return execute_update(queries, update); };
  return [prepared = std::make_shared<Update>(queries, *target.table, update)] { return prepared->run(); };
}

}  // namespace vorlane
