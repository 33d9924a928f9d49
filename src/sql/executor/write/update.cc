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

// An UPDATE that has found rows to change.
class Update {
 public:
  Update(WriteTxn& txn, const Catalog& catalog, const TableSchema& table, const UpdateStmt& update,
         const StatementContext& context)
      : txn_(txn), catalog_(catalog), table_(table), update_(update), context_(context) {}

  // `set` is the SET list as it stands.
  MutationResult run(const SetClause& set, const OuterRow& row, std::vector<TargetRow> rows) const {
    if (!any_child(update_.assignments, expr_has_subquery)) return change(set, std::move(rows));

    // The subqueries see everything as it was before the first change.
    const std::unique_ptr<ReadTxn> before = txn_.reader();
    const QueryContext queries{*before, catalog_, context_};
    SubquerySlots slots(queries, row);
    std::vector<Assignment> assignments = update_.assignments;
    for (Assignment& assignment : assignments) slots.prepare(assignment.value);
    return change(SetClause(table_, assignments, &slots), std::move(rows));
  }

 private:
  MutationResult change(const SetClause& set, std::vector<TargetRow> rows) const {
    RowMutation mutation(txn_, catalog_, context_);
    if (update_.returning) mutation.keep_rows();
    MutationResult changed = mutation.update(table_, set, std::move(rows));
    mutation.check_orphans();
    return changed;
  }

  WriteTxn& txn_;
  const Catalog& catalog_;
  const TableSchema& table_;
  const UpdateStmt& update_;
  const StatementContext& context_;
};

}  // namespace

ExecutionResult execute_update(WriteTxn& txn, const Catalog& catalog, const UpdateStmt& update,
                               const StatementContext& context) {
  const TablePtr table = find_target_table(catalog, update.table);
  const OuterRow row(table_scope(*table), update.table, table->name);
  const SetClause set(*table, update.assignments);
  std::vector<TargetRow> rows = find_target_rows({txn, catalog, context}, *table, row, update.where_clause);
  MutationResult changed;
  if (!rows.empty())  // the values of SET must make sense only where there is a row
    changed = Update(txn, catalog, *table, update, context).run(set, row, std::move(rows));
  return make_result(*table, update.returning, changed, context);
}

}  // namespace vorlane
