#include "sql/executor/write/update.h"

#include <memory>
#include <utility>

#include "sql/executor/subquery/subquery_slots.h"
#include "sql/executor/write/targets.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"
#include "txn/read_txn.h"

namespace vorlane {
namespace {

// An UPDATE of one table under way.
class Update {
 public:
  Update(const QueryContext& queries, const TableSchema& table, const UpdateStmt& update)
      : queries_(queries),
        table_(table),
        update_(update),
        row_(table_scope(table), update.table, table.name) {}

  MutationResult run() const {
    const SetClause set(table_, update_.assignments);
    std::vector<TargetRow> rows = find_target_rows(queries_, table_, row_, update_.where_clause);
    if (rows.empty()) return {};  // the values of SET must make sense only where there is a row
    if (any_child(update_.assignments, expr_has_subquery)) return change_with_subqueries(std::move(rows));
    return change(set, std::move(rows));
  }

 private:
  // They see everything as it was before the first change.
  MutationResult change_with_subqueries(std::vector<TargetRow> rows) const {
    const std::unique_ptr<ReadTxn> reader = queries_.writer().reader();
    const QueryContext before = queries_.with_txn(*reader);
    SubquerySlots slots(before, row_);
    std::vector<Assignment> assignments = update_.assignments;
    for (Assignment& assignment : assignments) slots.prepare(assignment.value);
    return change(SetClause(table_, assignments, &slots), std::move(rows));
  }

  MutationResult change(const SetClause& set, std::vector<TargetRow> rows) const {
    ChangedTable table(queries_, table_);
    RowMutation mutation(queries_, table);
    if (update_.returning) mutation.keep_rows();
    MutationResult changed = mutation.update(set, std::move(rows));
    mutation.check_orphans();
    return changed;
  }

  const QueryContext& queries_;
  const TableSchema& table_;
  const UpdateStmt& update_;
  const OuterRow row_;  // what subqueries see of the table
};

}  // namespace

Outcome execute_update(const QueryContext& queries, const UpdateStmt& update) {
  const TablePtr table = find_target_table(queries.catalog, update.table);
  const MutationResult changed = Update(queries, *table, update).run();
  return make_outcome(changed, plan_returning(*table, update.returning), queries.context);
}

}  // namespace vorlane
