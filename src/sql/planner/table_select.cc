#include "sql/planner/table_select.h"

#include <algorithm>
#include <iterator>
#include <span>

#include "base/ordered_set.h"
#include "sql/encoding/null_tests.h"
#include "sql/eval/comparison.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/row_order.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_columns.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

uint32_t find_sorted_key(const OrderByItem& item, const SelectStmt& select, const TreeKeys& keys,
                         SuppliedRows supplied) {
  const ColumnScope& scope = table_scope(keys.table());
  const uint32_t named = find_sorted_column(item, select, scope, supplied);
  if (named < scope.size()) return named;
  const Expr* const by_alias = item.output_name ? find_by_alias(select.columns, *item.output_name) : nullptr;
  return find_key(by_alias != nullptr ? *by_alias : find_sorted_expr(item, select, keys.table()), keys,
                  supplied);
}

// Whether rows that are equal in the column give the same rows: SELECT day ... ORDER BY day. Equal texts and
// REALs may differ.
bool gives_only(ColumnPosition position, const SelectStmt& select, const TreeKeys& keys,
                SuppliedRows supplied) {
  const TableColumn& column = keys.column(position);
  const auto is_column = [&](const SelectColumn& item) {
    return !is_wildcard(item) && keys.find(item.expr, supplied) == position;
  };
  return column.data_type.tag != ValueTag::Real && column.comparison_collation() == Collation::Binary &&
         std::ranges::all_of(select.columns, is_column) &&
         (!select.where_clause || is_safe_condition(*select.where_clause));
}

std::optional<ColumnOrder> find_limited_order(const TableSchema& table, const SelectStmt& select,
                                              SuppliedRows supplied) {
  if (!select.limit || !keeps_rows_apart(select) ||
      any_child(select.order_by, expr_contains_aggregate_or_window))
    return std::nullopt;
  const TreeKeys& keys = TreeKeys::of(table);
  std::vector<uint32_t> columns;
  for (const OrderByItem& item : select.order_by)
    columns.push_back(find_sorted_key(item, select, keys, supplied));
  auto order = find_column_order(table, select.order_by, columns);
  if (order && order->use == ColumnOrder::Whole && order->columns.size() == 1 &&
      gives_only(order->columns.front(), select, keys, supplied))
    order->use = ColumnOrder::Loose;
  return order;
}

// What the plan wants of its table, and which rows first.
WantedRows find_wanted_rows(const TableSelect& plan, ColumnOrder first_by) {
  return {.where = plan.condition,
          .columns = plan.columns,
          .null_tests = plan.null_tests,
          .order = plan.row_order,
          .first_by = std::move(first_by)};
}

std::list<TableRead> plan_extremes(const TableSelect& plan, SuppliedRows supplied) {
  std::list<TableRead> reads;
  const TableSchema& table = plan.read.table();
  const TreeKeys& keys = TreeKeys::of(table);
  const auto find_column = [&](const Expr& expr) { return find_key(expr, keys, supplied); };
  const std::vector<LeadingColumn> extremes = find_extremes(plan.select, supplied, find_column);
  // What is worked out of a row needs the whole of it, and would bring other columns along.
  const auto is_computed = [&](const LeadingColumn& extreme) {
    return !keys.is_of_table(static_cast<ColumnPosition>(extreme.position));
  };
  if (extremes.size() > 1 && std::ranges::any_of(extremes, is_computed)) return reads;
  for (const LeadingColumn& extreme : extremes)
    reads.emplace_back(table, find_wanted_rows(plan, *find_leading_order(table, extreme, false)), supplied);
  return reads;
}

// One MIN or MAX needs no block to find it, unless that has slots.
std::optional<LeadingColumn> find_leading(const TableSchema& table, const SelectStmt& select,
                                          SuppliedRows supplied, const SlotReads* slots) {
  if (keeps_rows_apart(select)) return std::nullopt;
  const std::vector<KnownColumn> known = known_columns(table);
  const BlockOverSource block{select, source_columns(table), table_scope(table), known, supplied};
  const auto leading = find_leading_column(block);
  return leading && leading->is_extreme && slots == nullptr ? std::nullopt : leading;
}

std::unique_ptr<const TableRead> plan_leading_read(const TableSelect& plan, SuppliedRows supplied) {
  const TableSchema& table = plan.read.table();
  auto order =
      plan.leading ? find_leading_order(table, *plan.leading, plan.row_order != RowOrder::Any) : std::nullopt;
  if (!order) return nullptr;
  return std::make_unique<const TableRead>(table, find_wanted_rows(plan, *std::move(order)), supplied);
}

std::vector<ColumnPosition> find_tested_columns(const TableSchema& table, const SelectStmt& select,
                                                const SlotReads* slots) {
  std::vector<ColumnPosition> columns = find_null_tests(select, table);
  if (slots != nullptr)
    std::erase_if(columns, [&](uint32_t column) { return std::ranges::count(slots->columns, column) > 0; });
  return columns;
}

std::vector<ColumnPosition> find_tested_behind(const TableSchema& table, const SelectStmt& select,
                                               const SlotReads* slots) {
  if (slots == nullptr) return {};
  std::vector<ColumnPosition> columns(slots->columns.begin(), slots->columns.end());
  if (select.where_clause)
    std::ranges::copy(expr_column_positions(*select.where_clause, table), std::back_inserter(columns));
  make_ordered_set(columns);
  return columns;
}

std::optional<std::vector<ColumnPosition>> find_read_columns(
    const TableSchema& table, const SelectStmt& select, SuppliedRows supplied,
    const std::vector<ColumnPosition>& tested_behind) {
  auto columns = find_block_columns(select, table, supplied);
  if (!columns) return std::nullopt;
  std::ranges::copy(tested_behind, std::back_inserter(*columns));
  make_ordered_set(*columns);
  return columns;
}

const Expr* find_condition(const SelectStmt& select, const SlotReads* slots) {
  if (slots != nullptr) return slots->plain_condition;
  return select.where_clause ? &*select.where_clause : nullptr;
}

}  // namespace

uint32_t find_key(const Expr& sorted, const TreeKeys& keys, SuppliedRows supplied) {
  auto column = keys.find(sorted, supplied);
  if (column && keys.column(*column).data_type.tag == ValueTag::Text)
    column = keys.with_collation(
        *column, effective_collation(sorted, table_scope(keys.table())).value_or(Collation::Binary));
  return column && keys.has_order(*column) ? *column : ColumnScope::kMissing;
}

std::optional<ColumnOrder> find_column_order(const TableSchema& table, std::span<const OrderByItem> order_by,
                                             std::span<const uint32_t> columns) {
  const TreeKeys& keys = TreeKeys::of(table);
  ColumnOrder order;
  for (size_t i = 0; i < order_by.size(); ++i) {
    const OrderByItem& item = order_by[i];
    const auto column = static_cast<ColumnPosition>(columns[i]);
    const bool is_known = columns[i] != ColumnScope::kMissing;
    const bool has_nulls = is_known && keys.column(column).nullable && !table.is_key_column(column);
    const bool moves_nulls = has_nulls && item.nulls_first == item.descending;
    order.nulls_last |= i == 0 && moves_nulls && !item.descending;
    if (!is_known || (moves_nulls && (i > 0 || item.descending)) ||
        item.descending != order_by.front().descending) {
      if (order.columns.empty()) return std::nullopt;
      order.use = ColumnOrder::Beginning;
      break;
    }
    order.columns.push_back(column);
    if (item.descending) order.direction = ScanDirection::Backward;
  }
  return order;
}

std::optional<ColumnOrder> find_leading_order(const TableSchema& table, const LeadingColumn& leading,
                                              bool sees_row_order) {
  if (leading.is_extreme)
    return ColumnOrder{{static_cast<ColumnPosition>(leading.position)},
                       leading.descending ? ScanDirection::Backward : ScanDirection::Forward,
                       ColumnOrder::Extreme};
  const OrderByItem item = leading.as_order();
  auto order = find_column_order(table, {&item, 1}, {&leading.position, 1});
  if (order && !sees_row_order) order->use = ColumnOrder::Loose;
  return order;
}

bool keeps_rows_apart(const SelectStmt& select) {
  return !is_grouped(select) && !select.distinct &&
         !any_child(select.columns, expr_contains_aggregate_or_window);
}

bool sorts_by(const SelectStmt& select, const TableSchema& table, ColumnPosition column,
              SuppliedRows supplied) {
  return equals_only_itself({&table, column}, table.columns[column].comparison_collation()) &&
         std::ranges::any_of(select.order_by, [&](const OrderByItem& item) {
           return find_sorted_column(item, select, table_scope(table), supplied) == column;
         });
}

bool can_run_in_pieces(const SelectStmt& select) {
  return select.order_by.empty() && !select.limit && !select.offset && keeps_rows_apart(select);
}

TableSelect::TableSelect(const TableSchema& table, const SelectStmt& select, SuppliedRows supplied,
                         RowOrder order, const SlotReads* slots)
    : select(select),
      row_order(sees_row_order(select, table_scope(table), known_columns(table), supplied) ? order
                                                                                           : RowOrder::Any),
      condition(find_condition(select, slots)),
      is_condition_whole(slots == nullptr || !select.where_clause),
      tested_behind(find_tested_behind(table, select, slots)),
      block(select, source_columns(table), table_scope(table), supplied, table.columns.size()),
      null_tests(find_tested_columns(table, select, slots)),
      columns(find_read_columns(table, select, supplied, tested_behind)),
      limited_by(find_limited_order(table, select, supplied)),
      nearest(slots == nullptr ? find_nearest_order(table, select, supplied) : std::nullopt),
      read(table, find_wanted_rows(*this, limited_by.value_or(ColumnOrder())), supplied),
      leading(find_leading(table, select, supplied, slots)),
      leading_read(plan_leading_read(*this, supplied)),
      extremes(slots == nullptr ? plan_extremes(*this, supplied) : std::list<TableRead>()) {}

}  // namespace vorlane
