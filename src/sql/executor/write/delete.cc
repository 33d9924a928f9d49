#include "sql/executor/write/delete.h"

#include <utility>

#include "sql/executor/write/table_rows.h"
#include "sql/executor/write/targets.h"
#include "sql/schema/referencing_keys.h"
#include "sql/schema/table_scope.h"

namespace vorlane {
namespace {

std::vector<TargetRow> find_rows(WriteTxn& txn, const Catalog& catalog, const TableSchema& table,
                                 const DeleteStmt& deletion, const StatementContext& context) {
  const OuterRow row(table_scope(table), deletion.table, table.name);
  return find_target_rows({txn, catalog, context}, table, row, deletion.where_clause);
}

MutationResult remove_rows(WriteTxn& txn, const Catalog& catalog, const TableSchema& table,
                           const DeleteStmt& deletion, const StatementContext& context) {
  std::vector<TargetRow> rows = find_rows(txn, catalog, table, deletion, context);
  RowMutation mutation(txn, catalog, context);
  if (deletion.returning) mutation.keep_rows();
  MutationResult removed = mutation.remove(table, std::move(rows));
  mutation.check_orphans();
  return removed;
}

MutationResult remove_all_rows(WriteTxn& txn, const Catalog& catalog, const TableSchema& table,
                               const DeleteStmt& deletion, const StatementContext& context) {
  MutationResult removed;
  if (deletion.returning)
    for (TargetRow& row : find_rows(txn, catalog, table, deletion, context))
      removed.rows.push_back({std::move(row.old_row), std::nullopt});
  removed.count = clear_rows(txn, table);
  return removed;
}

}  // namespace

ExecutionResult execute_delete(WriteTxn& txn, const Catalog& catalog, const DeleteStmt& deletion,
                               const StatementContext& context) {
  const TablePtr table = find_target_table(catalog, deletion.table);
  // Where nobody refers to the rows, none of them needs a look of its own.
  const bool clears =
      !deletion.where_clause && referencing_foreign_keys(catalog.objects(), table->name).empty();
  const MutationResult removed = clears ? remove_all_rows(txn, catalog, *table, deletion, context)
                                        : remove_rows(txn, catalog, *table, deletion, context);
  return make_result(*table, deletion.returning, removed, context);
}

}  // namespace vorlane
