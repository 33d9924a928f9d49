#include "sql/executor/statement_plan.h"

#include <utility>

#include "sql/executor/select/select_from_table.h"
#include "sql/executor/select/source_name.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/tree/statement.h"
#include "sql/value/sql_error.h"

namespace vorlane {

StatementPlan::StatementPlan(const Statement& statement, const Catalog& catalog) : blocks_(statement) {
  try {
    if (const auto* query = statement.as<SelectQuery>())
      plan_query(*query, catalog);
    else
      plan_change(statement, catalog);
  } catch (const SqlError&) {
    plan_.emplace<std::monostate>();
  }
}

void StatementPlan::plan_query(const SelectQuery& query, const Catalog& catalog) {
  const auto* block = query.ctes.empty() ? query.body.as<SelectStmt>() : nullptr;
  if (block == nullptr || !block->from.is_named() || !is_simple_block(*block)) return;
  if (const TablePtr table = find_source_table(catalog, block->from.name))
    plan_.emplace<TableSelect>(*table, *block, SuppliedRows());
}

void StatementPlan::plan_change(const Statement& statement, const Catalog& catalog) {
  if (const auto* insert = statement.as<InsertStmt>()) {
    if (TablePtr table = find_target(catalog, insert->table).table)
      plan_.emplace<InsertPlan>(std::move(table), *insert);
  } else if (const auto* update = statement.as<UpdateStmt>()) {
    if (TablePtr table = find_target(catalog, update->table).table)
      plan_.emplace<UpdatePlan>(std::move(table), *update, SuppliedRows());
  } else if (const auto* deletion = statement.as<DeleteStmt>()) {
    if (TablePtr table = find_target(catalog, deletion->table).table)
      plan_.emplace<DeletePlan>(std::move(table), *deletion, SuppliedRows());
  }
}

Outcome StatementPlan::run(const QueryContext& queries) const {
  if (const auto* insert = std::get_if<InsertPlan>(&plan_)) return run_insert(queries, *insert);
  if (const auto* update = std::get_if<UpdatePlan>(&plan_)) return run_update(queries, *update);
  if (const auto* deletion = std::get_if<DeletePlan>(&plan_)) return run_delete(queries, *deletion);
  return {.relation = select_from_table(queries.txn, std::get<TableSelect>(plan_), queries.context)};
}

}  // namespace vorlane
