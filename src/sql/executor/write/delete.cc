#include "sql/executor/write/delete.h"

#include <memory>
#include <utility>

#include "base/huge_pages.h"
#include "sql/executor/write/narrow_change.h"
#include "sql/executor/write/view_changes.h"

namespace vorlane {
namespace {

// A DELETE from one table, which may run any number of times. All that it is given outlives it.
class Deletion {
 public:
  Deletion(const QueryContext& queries, const DeletePlan& plan)
      : queries_(queries),
        plan_(plan),
        table_(queries, *plan.table),
        triggers_(queries, *plan.table, TriggerEvent::Delete),
        mutation_(queries, table_) {
    if (plan_.returning) mutation_.keep_rows();
  }

  Outcome run() {
    const bool is_unseen = table_.removes_unseen(triggers_);
    if (is_unseen && plan_.search.finds_all_rows())
      return make_outcome(clear(), plan_.returning, queries_.context);
    if (is_unseen && plan_.search.finds_narrow_rows())
      return {remove_narrow_rows(queries_, table_, plan_.search)};
    return make_outcome(remove_rows(), plan_.returning, queries_.context);
  }

 private:
  MutationResult remove_rows() {
    MutationResult removed = mutation_.remove(plan_.search.find_keys(queries_), triggers_);
    mutation_.check_orphans();
    return removed;
  }

  MutationResult clear() {
    MutationResult removed;
    if (plan_.returning) removed.rows = read_all_rows();
    removed.count = table_.clear();
    return removed;
  }

  std::vector<ChangedRow> read_all_rows() {
    std::vector<TargetRow> found = plan_.search.find(queries_, table_);
    std::vector<ChangedRow> rows;
    reserve_huge_pages(rows, found.size());
    CancelTicker ticker(queries_.cancel());
    for (TargetRow& row : found) {
      ticker.tick();
      rows.push_back({std::move(row.old_row), std::nullopt});
    }
    return rows;
  }

  const QueryContext& queries_;
  const DeletePlan& plan_;
  ChangedTable table_;
  Triggers triggers_;
  RowMutation mutation_;
};

}  // namespace

DeletePlan::DeletePlan(TablePtr target, const DeleteStmt& deletion, SuppliedRows supplied)
    : table(std::move(target)),
      search(*table, deletion.table, deletion.where_clause,
             deletion.returning ? std::nullopt : columns_read_by_delete(*table), supplied),
      returning(plan_returning(*table, deletion.returning)) {}

Outcome execute_delete(const QueryContext& queries, const DeleteStmt& deletion) {
  return prepare_delete(queries, deletion)();
}

Outcome run_delete(const QueryContext& queries, const DeletePlan& plan) {
  return Deletion(queries, plan).run();
}

PreparedChange prepare_delete(const QueryContext& queries, const DeleteStmt& deletion) {
  const ChangeTarget target = find_target(queries.catalog, deletion.table);
  if (target.view != nullptr)
    return [&, view = target.view] { return delete_through_view(queries, *view, deletion); };
  const auto plan =
      std::make_shared<const DeletePlan>(target.table, deletion, SuppliedRows::of(queries.context));
  return [plan, prepared = std::make_shared<Deletion>(queries, *plan)] { return prepared->run(); };
}

}  // namespace vorlane
