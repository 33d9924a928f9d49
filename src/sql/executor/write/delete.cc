#include "sql/executor/write/delete.h"

#include <utility>

#include "sql/executor/write/targets.h"
#include "sql/schema/table_scope.h"

namespace vorlane {
namespace {

std::vector<TargetRow> find_rows(const QueryContext& queries, const TableSchema& table,
                                 const DeleteStmt& deletion) {
  const OuterRow row(table_scope(table), deletion.table, table.name);
  return find_target_rows(queries, table, row, deletion.where_clause);
}

MutationResult remove_rows(const QueryContext& queries, ChangedTable& table, const DeleteStmt& deletion) {
  RowMutation mutation(queries, table);
  if (deletion.returning) mutation.keep_rows();
  MutationResult removed = mutation.remove(find_rows(queries, table.schema(), deletion));
  mutation.check_orphans();
  return removed;
}

MutationResult remove_all_rows(const QueryContext& queries, ChangedTable& table, const DeleteStmt& deletion) {
  MutationResult removed;
  if (deletion.returning)
    for (TargetRow& row : find_rows(queries, table.schema(), deletion))
      removed.rows.push_back({std::move(row.old_row), std::nullopt});
  removed.count = table.clear();
  return removed;
}

}  // namespace

Outcome execute_delete(const QueryContext& queries, const DeleteStmt& deletion) {
  const TablePtr schema = find_target_table(queries.catalog, deletion.table);
  ChangedTable table(queries, *schema);
  const MutationResult removed = !deletion.where_clause && table.can_clear()
                                     ? remove_all_rows(queries, table, deletion)
                                     : remove_rows(queries, table, deletion);
  return make_outcome(removed, plan_returning(*schema, deletion.returning), queries.context);
}

}  // namespace vorlane
