#include "sql/executor/write/targets.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/make_room.h"
#include "base/ordered_set.h"
#include "sql/encoding/row_key.h"
#include "sql/eval/eval_batch.h"
#include "sql/executor/keep_columns.h"
#include "sql/executor/scan/late_columns.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/source_name.h"
#include "sql/executor/subquery/subquery_slots.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_columns.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

std::optional<std::vector<ColumnPosition>> with_primary_key(
    const TableSchema& table, std::optional<std::vector<ColumnPosition>> columns) {
  if (!columns) return std::nullopt;
  columns->insert(columns->end(), table.primary_key.begin(), table.primary_key.end());
  make_ordered_set(*columns);
  return columns;
}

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
    : table_(table),
      name_(name),
      where_(where),
      supplied_(supplied),
      narrow_columns_(with_primary_key(table, std::move(columns))) {
  if (!where || !expr_has_subquery(*where))
    read_.emplace(table, WantedRows{.where = where ? &*where : nullptr, .columns = narrow_columns_},
                  supplied);
}

OuterRow TargetSearch::outer_row() const {
  return {table_scope(table_), name_, table_.name, known_columns(table_)};
}

std::vector<TargetRow> TargetSearch::find(const QueryContext& queries, ChangedTable& table) const {
  std::vector<TargetRow> rows;
  if (std::optional<std::string> key = named_key(queries.context)) {
    if (std::optional<Row> row = table.read(*key))
      rows.push_back({*std::move(key), *std::move(row), std::nullopt});
    return rows;
  }
  const BatchSink keep = [&](Batch& batch) {
    make_room(rows, batch.rows.size(), queries.cancel());
    for (const uint16_t place : batch.rows) {
      TargetRow& row = rows.emplace_back();
      batch.read_row(place, row.old_row);
      encode_row_key(row.old_row, table_.primary_key, row.key);
    }
    return true;
  };
  scan(queries, std::nullopt, whole_read_, keep);
  return rows;
}

std::vector<TargetRow> TargetSearch::find_keys(const QueryContext& queries) const {
  std::vector<TargetRow> rows;
  if (std::optional<std::string> key = named_key(queries.context)) {
    // A BEFORE trigger may still insert a row with this key, which is none of these.
    WriteTxn& txn = queries.writer();
    if (txn.has(txn.open_table(table_.name), *key)) rows.push_back({*std::move(key)});
    return rows;
  }
  scan(queries, table_.primary_key, key_read_, [&](Batch& batch) {
    make_room(rows, batch.rows.size(), queries.cancel());
    for (std::string& key : keys_of_rows(table_, batch)) rows.push_back({std::move(key)});
    return true;
  });
  return rows;
}

ColumnRows TargetSearch::find_narrow(const QueryContext& queries) const {
  const BatchProducer found = [&](const BatchSink& sink) {
    read_ ? TableScan(queries.txn, *read_, queries.context).hand_to(sink)
          : scan_with_subqueries(queries, narrow_columns_, sink);
  };
  return keep_columns(found, table_.columns.size(), *narrow_columns_);
}

void TargetSearch::scan(const QueryContext& queries, const Columns& columns, LateRead& late,
                        const BatchSink& sink) const {
  if (!read_) return scan_with_subqueries(queries, columns, sink);
  if (columns == narrow_columns_) return TableScan(queries.txn, *read_, queries.context).hand_to(sink);
  std::call_once(late.is_made, [&] {
    late.read.emplace(table_, WantedRows{.where = where_ ? &*where_ : nullptr, .columns = columns},
                      supplied_);
  });
  TableScan(queries.txn, *late.read, queries.context).hand_to(sink);
}

void TargetSearch::scan_with_subqueries(const QueryContext& queries, Columns columns,
                                        const BatchSink& sink) const {
  const OuterRow outer = outer_row();
  SubquerySlots slots(queries, outer);
  std::optional<Expr> condition = where_;
  slots.prepare_where(*condition, table_);
  const auto plain = take_plain_conditions(condition, table_scope(table_), known_columns(table_), supplied_);
  const std::vector<uint32_t> read_by_slots = slot_columns(slots.share());
  std::vector<ColumnPosition> tested(read_by_slots.begin(), read_by_slots.end());
  if (condition) std::ranges::copy(expr_column_positions(*condition, table_), std::back_inserter(tested));
  if (columns) {
    columns->insert(columns->end(), tested.begin(), tested.end());
    make_ordered_set(*columns);
  }
  const Expr* const where = plain ? &*plain : nullptr;
  const TableRead read(table_, {.where = where, .columns = std::move(columns)},
                       SuppliedRows::of(queries.context));
  if (!condition) return TableScan(queries.txn, read, queries.context).hand_to(sink);

  const RowEvaluator evaluate{queries.context, table_scope(table_), &slots};
  const Expr bound =
      with_safe_parts_first(evaluate.bind(*std::move(condition)), known_columns(table_), queries.context);
  BatchFilter filter(bound, evaluate);
  const LateColumns late(queries.txn, read, where, tested, queries.context);
  const BatchSink whole = [&](Batch& batch) { return late.pass(batch, sink); };
  TableScan(queries.txn, late.first_step(), queries.context).hand_to([&](Batch& batch) {
    return filter.pass(batch, whole);
  });
}

}  // namespace vorlane
