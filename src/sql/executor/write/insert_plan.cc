#include "sql/executor/write/insert_plan.h"

#include <algorithm>
#include <numeric>

#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

std::vector<ColumnPosition> find_targets(const TableSchema& table, const std::vector<std::string>& names) {
  std::vector<ColumnPosition> targets = table.resolve_columns(names);
  if (names.empty()) {
    targets.resize(table.columns.size());
    std::iota(targets.begin(), targets.end(), ColumnPosition{0});
  }
  for (const ColumnPosition target : targets)
    if (table.columns[target].generated_kind)
      throw SqlError(SqlError::CannotInsertIntoGeneratedColumn, table.columns[target].name);
  return targets;
}

}  // namespace

InsertPlan plan_insert(TablePtr table, const InsertStmt& insert) {
  std::vector<ColumnPosition> targets = find_targets(*table, insert.columns);
  const InsertSource source(insert, targets.size());
  InsertPlan plan{.targets = std::move(targets), .source = source};
  for (const TableColumn& column : table->columns)
    if (column.default_value && std::ranges::find(plan.targets, column.position) == plan.targets.end())
      plan.defaults.push_back(&column);
  if (insert.on_conflict) plan.on_conflict = plan_on_conflict(*table, *insert.on_conflict);
  plan.returning = plan_returning(*table, insert.returning);
  plan.table = std::move(table);
  return plan;
}

}  // namespace vorlane
