#include "sql/executor/write/targets.h"

#include <fmt/format.h>

#include <utility>

#include "base/ascii.h"
#include "sql/executor/row_evaluator.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/subquery/subquery_slots.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/value/compare.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

std::vector<TargetRow> scan_target_rows(const QueryContext& queries, const TableSchema& table,
                                        const std::optional<Expr>& where) {
  std::vector<TargetRow> rows;
  scan_table(queries.txn, table, {.where = where ? &*where : nullptr}, queries.context,
             [&](std::string_view key, Row& row) {
               rows.push_back({std::string(key), std::move(row), std::nullopt});
             });
  return rows;
}

}  // namespace

TablePtr find_target_table(const Catalog& catalog, std::string_view name) {
  if (catalog.find_view(name) != nullptr) throw SqlError(SqlError::CannotModifyView, name);
  if (catalog.objects().matviews.contains(ascii_lower(name)))
    throw SqlError(SqlError::CannotModifyView,
                   fmt::format("materialized view '{}' is read-only — use REFRESH MATERIALIZED VIEW", name));
  TablePtr table = catalog.find_table(name);
  if (table == nullptr) throw SqlError(SqlError::TableNotFound, name);
  return table;
}

std::vector<TargetRow> find_target_rows(const QueryContext& queries, const TableSchema& table,
                                        const OuterRow& row, const std::optional<Expr>& where) {
  if (!where || !expr_has_subquery(*where)) return scan_target_rows(queries, table, where);

  SubquerySlots slots(queries, row);
  std::optional<Expr> condition = where;
  slots.prepare(*condition);
  const auto plain = take_plain_conditions(condition);
  std::vector<TargetRow> rows = scan_target_rows(queries, table, plain);
  if (!condition) return rows;

  const RowEvaluator evaluate{queries.context, table_scope(table), &slots};
  const Expr bound = evaluate.bind(*std::move(condition));
  std::erase_if(rows, [&](const TargetRow& target) { return !is_true(evaluate(bound, target.old_row)); });
  return rows;
}

ExecutionResult make_result(const TableSchema& table,
                            const std::optional<std::vector<SelectColumn>>& returning,
                            const MutationResult& changed, const StatementContext& context) {
  if (!returning) return RowsAffected{changed.count};
  return build_returning_result(table, *returning, changed.rows, context);
}

}  // namespace vorlane
