#include "sql/executor/write/update.h"

#include <utility>

#include "sql/executor/write/targets.h"

namespace vorlane {

ExecutionResult execute_update(WriteTxn& txn, const Catalog& catalog, const UpdateStmt& statement,
                               const StatementContext& context) {
  const TablePtr table = find_target_table(catalog, statement.table);
  std::vector<TargetRow> rows = find_target_rows(txn, *table, statement.where_clause, context);
  MutationResult changed;
  if (!rows.empty()) {  // SET must make sense only where it has a row
    RowMutation mutation(txn, catalog, context);
    if (statement.returning) mutation.keep_rows();
    changed = mutation.update(*table, SetClause(*table, statement.assignments), std::move(rows));
    mutation.check_orphans();
  }
  return make_result(*table, statement.returning, changed, context);
}

}  // namespace vorlane
