#include "sql/executor/write/targets.h"

#include <fmt/format.h>

#include <utility>

#include "sql/eval/row_evaluator.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/source_name.h"
#include "sql/executor/subquery/subquery_slots.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/value/compare.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

std::vector<TargetRow> scan_target_rows(const QueryContext& queries, const TableRead& read) {
  std::vector<TargetRow> rows;
  for (TableScan scan(queries.txn, read, queries.context); scan.next();)
    rows.push_back({std::string(scan.key()), std::move(scan.decode()), std::nullopt});
  return rows;
}

WantedRows whole_rows(const std::optional<Expr>& where) { return {.where = where ? &*where : nullptr}; }

}  // namespace

ChangeTarget find_target(const Catalog& catalog, std::string_view name) {
  NamedSource source = find_source(catalog, name);
  if (auto* view = std::get_if<ViewPtr>(&source)) return {.view = std::move(*view)};
  auto* table = std::get_if<TablePtr>(&source);
  if (table == nullptr) throw SqlError(SqlError::TableNotFound, name);
  if (const auto matview = catalog.find_matview(name); matview && matview->storage_table == (*table)->name)
    throw SqlError(SqlError::CannotModifyView,
                   fmt::format("materialized view '{}' is read-only — use REFRESH MATERIALIZED VIEW", name));
  return {.table = std::move(*table)};
}

TargetSearch::TargetSearch(const TableSchema& table, std::string_view name, const std::optional<Expr>& where,
                           SuppliedRows supplied)
    : table_(table), name_(name), where_(where) {
  if (!where || !expr_has_subquery(*where)) read_.emplace(table, whole_rows(where), supplied);
}

OuterRow TargetSearch::outer_row() const { return {table_scope(table_), name_, table_.name}; }

std::vector<TargetRow> TargetSearch::find(const QueryContext& queries, ChangedTable& table) const {
  if (!read_) return find_with_subqueries(queries);
  std::optional<std::string> key = read_->bind_key(queries.context);
  if (!key) return scan_target_rows(queries, *read_);
  // The writer then stands where the row is going to change.
  std::vector<TargetRow> rows;
  if (std::optional<Row> row = table.read(*key))
    rows.push_back({*std::move(key), *std::move(row), std::nullopt});
  return rows;
}

std::vector<TargetRow> TargetSearch::find_with_subqueries(const QueryContext& queries) const {
  const OuterRow row = outer_row();
  SubquerySlots slots(queries, row);
  std::optional<Expr> condition = where_;
  slots.prepare(*condition);
  const auto plain = take_plain_conditions(condition);
  std::vector<TargetRow> rows =
      scan_target_rows(queries, TableRead(table_, whole_rows(plain), SuppliedRows::of(queries.context)));
  if (!condition) return rows;

  const RowEvaluator evaluate{queries.context, table_scope(table_), &slots};
  const Expr bound = evaluate.bind(*std::move(condition));
  std::erase_if(rows, [&](const TargetRow& target) { return !is_true(evaluate(bound, target.old_row)); });
  return rows;
}

}  // namespace vorlane
