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

void visit_rows(const QueryContext& queries, const TableRead& read, const TargetSearch::Visit& visit) {
  for (TableScan scan(queries.txn, read, queries.context); scan.next();) visit(scan.key(), scan.decode());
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
                           std::optional<std::vector<ColumnPosition>> columns, SuppliedRows supplied)
    : table_(table), name_(name), where_(where), is_narrow_(columns.has_value()) {
  if (!where || !expr_has_subquery(*where))
    read_.emplace(table, WantedRows{.where = where ? &*where : nullptr, .columns = std::move(columns)},
                  supplied);
}

OuterRow TargetSearch::outer_row() const { return {table_scope(table_), name_, table_.name}; }

std::vector<TargetRow> TargetSearch::find(const QueryContext& queries, ChangedTable& table) const {
  std::vector<TargetRow> rows;
  const Visit keep = [&](std::string_view key, Row& row) {
    rows.push_back({std::string(key), std::move(row), std::nullopt});
  };
  if (!read_ || !is_narrow_)
    for_each_row(queries, table, keep);
  else if (!visit_by_key(queries, table, keep))
    visit_rows(queries, TableRead(table_, whole_rows(where_), SuppliedRows::of(queries.context)), keep);
  return rows;
}

void TargetSearch::for_each_row(const QueryContext& queries, ChangedTable& table, const Visit& visit) const {
  if (!read_)
    visit_with_subqueries(queries, visit);
  else if (!visit_by_key(queries, table, visit))
    visit_rows(queries, *read_, visit);
}

// False when WHERE names no single row. Else the writer then stands where the row is going to change.
bool TargetSearch::visit_by_key(const QueryContext& queries, ChangedTable& table, const Visit& visit) const {
  const std::optional<std::string> key = read_->bind_key(queries.context);
  if (!key) return false;
  if (std::optional<Row> row = table.read(*key)) visit(*key, *row);
  return true;
}

void TargetSearch::visit_with_subqueries(const QueryContext& queries, const Visit& visit) const {
  const OuterRow outer = outer_row();
  SubquerySlots slots(queries, outer);
  std::optional<Expr> condition = where_;
  slots.prepare(*condition);
  const auto plain = take_plain_conditions(condition);
  const TableRead read(table_, whole_rows(plain), SuppliedRows::of(queries.context));
  if (!condition) return visit_rows(queries, read, visit);

  const RowEvaluator evaluate{queries.context, table_scope(table_), &slots};
  const Expr bound = evaluate.bind(*std::move(condition));
  visit_rows(queries, read, [&](std::string_view key, Row& row) {
    if (is_true(evaluate(bound, row))) visit(key, row);
  });
}

}  // namespace vorlane
