#include "sql/planner/join_first_rows.h"

#include <algorithm>
#include <span>
#include <utility>

#include "sql/eval/stands_still.h"
#include "sql/planner/join_conditions.h"
#include "sql/planner/join_constants.h"
#include "sql/planner/output_columns.h"
#include "sql/planner/replace_columns.h"
#include "sql/planner/safe_condition.h"
#include "sql/planner/table_columns.h"
#include "sql/planner/table_select.h"
#include "sql/planner/tree_keys.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

bool has_safe_joins(const JoinDraft& draft) {
  return std::ranges::all_of(draft.plan.sources, &JoinPlan::Source::has_safe_conditions);
}

// Whether the table or an index lies in this order, at least among rows that are equal in other columns.
bool may_have_tree(const JoinDraft& draft, uint32_t source, const ColumnOrder& order) {
  if (order.columns.empty()) return true;
  const TableSchema& table = *draft.plan.sources[source].table;
  const auto is_first = [&](const IndexKey& key) {
    const auto* column = std::get_if<KeyColumn>(&key);
    return column != nullptr && column->position == order.columns.front();
  };
  const bool has_conditions = !draft.filters[source].empty() || draft.plan.sources[source].where;
  return table.primary_key.front() == order.columns.front() ||
         std::ranges::any_of(table.indexes, [&](const IndexDef& index) {
           return is_first(index.keys.front()) ||
                  (has_conditions && std::ranges::any_of(index.keys, is_first));
         });
}

// By columns of the draft, the most important first. Nothing where no tree may have it.
std::optional<ColumnOrder> find_order_in_table(const JoinDraft& draft, uint32_t source,
                                               std::span<const OrderByItem> order_by,
                                               std::vector<uint32_t> columns) {
  const TableSchema& table = *draft.plan.sources[source].table;
  for (uint32_t& column : columns)
    column = draft.source_of[column] == source ? column - draft.plan.sources[source].first_column
                                               : ColumnScope::kMissing;
  auto order = find_column_order(table, order_by, columns);
  if (!order || !may_have_tree(draft, source, *order)) return std::nullopt;
  // The rows of sources before it come first among equal ones.
  const auto is_sorted_by = [&](ColumnPosition column) {
    return std::ranges::count(order->columns, column) > 0;
  };
  if (source > 0 && !std::ranges::all_of(table.primary_key, is_sorted_by))
    order->use = ColumnOrder::Beginning;
  return order;
}

// Where ORDER BY begins with what an index computes, as LOWER(c.name).
std::optional<JoinPlan::FirstRows> find_first_by_computed(const JoinDraft& draft, const OrderByItem& item) {
  const Expr* const named =
      item.output_name ? find_by_alias(draft.select.columns, *item.output_name) : &item.expr;
  const auto with_columns = [&](Expr expr) {
    find_columns(expr, draft.scope, draft.supplied);
    return expr;
  };
  const auto may_fail = [&](const Expr& expr) { return !find_safe_type(with_columns(expr), draft.known); };
  if (item.output_ordinal || named == nullptr || any_child(draft.select.order_by, may_fail))
    return std::nullopt;
  Expr sorted = with_columns(*named);
  JoinCondition read{sorted};
  draft.find_sources(read, draft.scope);
  if (read.sources.size() != 1) return std::nullopt;
  const uint32_t number = read.sources.front();
  const JoinPlan::Source& source = draft.plan.sources[number];
  if (source.table == nullptr || !draft.reaches(number, draft.count() - 1)) return std::nullopt;
  const uint32_t key =
      find_key(with_column_names(counted_from(source.first_column, std::move(sorted)), *source.table),
               TreeKeys::of(*source.table), draft.supplied);
  auto order = find_column_order(*source.table, {&item, 1}, {&key, 1});
  if (!order) return std::nullopt;
  order->use = ColumnOrder::Beginning;
  return JoinPlan::FirstRows{.source = number, .order = std::move(order)};
}

std::optional<JoinPlan::FirstRows> find_first_of_rows(JoinDraft& draft) {
  if (!draft.select.limit ||
      (!draft.select.order_by.empty() && (!has_safe_joins(draft) || draft.plan.result_may_fail)))
    return std::nullopt;
  std::vector<OrderByItem> order_by;
  std::vector<uint32_t> columns;
  uint32_t sorted_keys = 0;
  bool decides = true;
  for (const OrderByItem& item : draft.select.order_by) {
    const uint32_t column = find_sorted_column(item, draft.select, draft.scope, draft.supplied);
    if (column >= draft.scope.size())
      return columns.empty() ? find_first_by_computed(draft, item) : std::nullopt;
    if (!is_same_in_all_rows(draft, column)) {
      order_by.push_back(item);
      columns.push_back(column);
      decides &= draft.source_of[column] == draft.source_of[columns.front()];
    }
    sorted_keys += decides;
  }
  const uint32_t number = columns.empty() ? 0 : draft.source_of[columns.front()];
  const JoinPlan::Source& source = draft.plan.sources[number];
  JoinPlan::FirstRows first{.source = number, .decides = decides, .sorted_keys = sorted_keys};
  if (!draft.reaches(first.source, draft.count() - 1) || draft.is_lateral(first.source)) return std::nullopt;
  for (size_t i = 0; i < columns.size() && draft.source_of[columns[i]] == first.source; ++i)
    first.order_by.push_back(
        {.expr = InputRefExpr{columns[i] - source.first_column, draft.scope.collation_of(columns[i])},
         .descending = order_by[i].descending,
         .nulls_first = order_by[i].nulls_first});
  // Where something else decides between equal rows of a stream, nobody knows how many these are.
  first.has_way = number == 0 && first.decides;
  if (source.table == nullptr) return first;
  first.order = find_order_in_table(draft, number, order_by, std::move(columns));
  first.has_way = first.order.has_value();
  return first;
}

std::optional<JoinPlan::FirstRows> find_first_of_groups(const JoinDraft& draft) {
  if (!has_safe_joins(draft)) return std::nullopt;
  std::vector<SourceColumn> columns;
  for (const JoinItem& source : draft.plan.sources)
    columns.insert(columns.end(), source.columns.begin(), source.columns.end());
  const BlockOverSource block{draft.select, columns, draft.scope, draft.known, draft.supplied};
  auto leading = find_leading_column(block);
  // Without a LIMIT, whatever row fails is met.
  if (!leading || (leading->is_extreme && draft.plan.rest_may_fail)) return std::nullopt;
  const uint32_t number = draft.source_of[leading->position];
  const JoinPlan::Source& source = draft.plan.sources[number];
  if (!draft.reaches(number, draft.count() - 1)) return std::nullopt;
  leading->position -= source.first_column;
  if (source.table == nullptr)
    return JoinPlan::FirstRows{.source = number, .order_by = {leading->as_order()}, .leading = leading};
  auto order = find_leading_order(*source.table, *leading, draft.plan.order != JoinPlan::Order::Any);
  if (!order || !may_have_tree(draft, number, *order)) return std::nullopt;
  return JoinPlan::FirstRows{.source = number, .order = *std::move(order), .leading = leading};
}

}  // namespace

std::optional<JoinPlan::FirstRows> find_first_rows(JoinDraft& draft) {
  const auto is_known = [&](const std::optional<Expr>& rows) {
    return !rows || stands_still(*rows, draft.supplied);
  };
  if (!is_known(draft.select.limit) || !is_known(draft.select.offset)) return std::nullopt;
  return keeps_rows_apart(draft.select) ? find_first_of_rows(draft) : find_first_of_groups(draft);
}

}  // namespace vorlane
