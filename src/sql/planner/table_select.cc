#include "sql/planner/table_select.h"

#include <algorithm>

#include "sql/planner/output_columns.h"
#include "sql/planner/table_columns.h"
#include "sql/schema/table_scope.h"
#include "sql/tree/expr_traits.h"

namespace vorlane {
namespace {

std::optional<TableSelect::PlainOutput> find_plain_output(const TableSchema& table, const SelectStmt& select,
                                                          SuppliedRows supplied) {
  if (!select.order_by.empty() || !keeps_rows_apart(select)) return std::nullopt;
  const ColumnScope& scope = table_scope(table);
  std::vector<DecodeTarget> targets;
  std::vector<bool> is_used(table.columns.size());
  const auto append = [&](uint32_t position) {
    if (position >= table.columns.size() || table.columns[position].is_virtual() || is_used[position])
      return false;
    is_used[position] = true;
    targets.push_back({static_cast<ColumnPosition>(position), static_cast<uint32_t>(targets.size())});
    return true;
  };
  for (const SelectColumn& item : select.columns) {
    if (item.kind == SelectColumn::Expression) {
      if (!append(named_position(item.expr, scope, supplied))) return std::nullopt;
    } else {
      for (uint32_t position = 0; position < table.columns.size(); ++position)
        if (!append(position)) return std::nullopt;
    }
  }
  return TableSelect::PlainOutput{output_columns(select.columns, source_columns(table), scope),
                                  {table, targets}};
}

std::optional<ColumnOrder> find_limited_order(const TableSchema& table, const SelectStmt& select,
                                              SuppliedRows supplied) {
  if (!select.limit || !keeps_rows_apart(select)) return std::nullopt;
  ColumnOrder order;
  for (const OrderByItem& item : select.order_by) {
    const uint32_t position = named_position(item.expr, table_scope(table), supplied);
    if (position >= table.columns.size() || item.descending != select.order_by.front().descending)
      return std::nullopt;
    order.columns.push_back(static_cast<ColumnPosition>(position));
    if (item.descending) order.direction = ScanDirection::Backward;
  }
  return order;
}

}  // namespace

bool keeps_rows_apart(const SelectStmt& select) {
  const auto combines = [](const SelectColumn& item) { return expr_contains_aggregate_or_window(item.expr); };
  return select.group_by.empty() && !select.having && !select.distinct &&
         std::ranges::none_of(select.columns, combines);
}

TableSelect::TableSelect(const TableSchema& table, const SelectStmt& select, SuppliedRows supplied)
    : select(select),
      plain(find_plain_output(table, select, supplied)),
      columns(plain ? std::vector<ColumnPosition>() : find_block_columns(select, table, supplied)),
      limited_by(find_limited_order(table, select, supplied)),
      nearest(find_nearest_order(table, select, supplied)),
      read(table,
           {.where = select.where_clause ? &*select.where_clause : nullptr,
            .columns = columns,
            .first_by = limited_by.value_or(ColumnOrder())},
           supplied) {}

}  // namespace vorlane
