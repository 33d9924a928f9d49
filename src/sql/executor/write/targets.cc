#include "sql/executor/write/targets.h"

#include <fmt/format.h>

#include <utility>

#include "base/ascii.h"
#include "sql/executor/row_evaluator.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/source_name.h"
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

ChangeTarget find_target(const Catalog& catalog, std::string_view name) {
  NamedSource source = find_source(catalog, name);
  if (auto* view = std::get_if<ViewPtr>(&source)) return std::move(*view);
  auto* table = std::get_if<TablePtr>(&source);
  if (table == nullptr) throw SqlError(SqlError::TableNotFound, name);
  const auto matview = catalog.objects().matviews.find(ascii_lower(name));
  if (matview != catalog.objects().matviews.end() && matview->second->storage_table == (*table)->name)
    throw SqlError(SqlError::CannotModifyView,
                   fmt::format("materialized view '{}' is read-only — use REFRESH MATERIALIZED VIEW", name));
  return std::move(*table);
}

TablePtr find_target_table(const Catalog& catalog, std::string_view name) {
  ChangeTarget target = find_target(catalog, name);
  if (auto* table = std::get_if<TablePtr>(&target)) return std::move(*table);
  throw SqlError(SqlError::CannotModifyView, name);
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

}  // namespace vorlane
