#include "sql/executor/write/delete.h"

#include <memory>
#include <utility>

#include "sql/executor/write/targets.h"
#include "sql/executor/write/view_changes.h"

namespace vorlane {
namespace {

// A DELETE from one table, which may run any number of times. All that it is given outlives it.
class Deletion {
 public:
  Deletion(const QueryContext& queries, const TableSchema& table, const DeleteStmt& deletion)
      : context_(queries.context),
        table_(queries, table),
        search_(queries, table_, deletion.table, deletion.where_clause),
        returning_(plan_returning(table, deletion.returning)),
        triggers_(queries, table, TriggerEvent::Delete),
        mutation_(queries, table_),
        clears_(!deletion.where_clause && table_.can_clear(triggers_)) {
    if (returning_) mutation_.keep_rows();
  }

  Outcome run() { return make_outcome(clears_ ? clear() : remove_rows(), returning_, context_); }

 private:
  MutationResult remove_rows() {
    MutationResult removed = mutation_.remove(search_.find(), triggers_);
    mutation_.check_orphans();
    return removed;
  }

  MutationResult clear() {
    MutationResult removed;
    if (returning_)
      for (TargetRow& row : search_.find()) removed.rows.push_back({std::move(row.old_row), std::nullopt});
    removed.count = table_.clear();
    return removed;
  }

  const StatementContext& context_;
  ChangedTable table_;
  const TargetSearch search_;
  const std::optional<Returning> returning_;
  Triggers triggers_;
  RowMutation mutation_;
  const bool clears_;
};

}  // namespace

Outcome execute_delete(const QueryContext& queries, const DeleteStmt& deletion) {
  const ChangeTarget target = find_target(queries.catalog, deletion.table);
  if (target.view != nullptr) return delete_through_view(queries, *target.view, deletion);
  return Deletion(queries, *target.table, deletion).run();
}

PreparedChange prepare_delete(const QueryContext& queries, const DeleteStmt& deletion) {
  const ChangeTarget target = find_target(queries.catalog, deletion.table);
  if (target.view != nullptr) return [&] { return execute_delete(queries, deletion); };
  return
      [prepared = std::make_shared<Deletion>(queries, *target.table, deletion)] { return prepared->run(); };
}

}  // namespace vorlane
