#include "sql/executor/scan/select_from_table.h"

#include <algorithm>

#include "sql/eval/bind_names.h"
#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/rows.h"
#include "sql/parser/restrict.h"
#include "sql/planner/table_columns.h"
#include "sql/schema/table_scope.h"

namespace vorlane {
namespace {

// Whether ORDER BY asks for the order in which the table's tree has its rows.
bool orders_by_key(const SelectStmt& select, const TableSchema& table) {
  if (select.order_by.size() != 1 || select.order_by.front().descending) return false;
  const TableColumn& first = table.columns[table.primary_key.front()];
  const ValueTag type = first.data_type.tag;
  return named_position(select.order_by.front().expr, table_scope(table)) == first.position &&
         first.comparison_collation() == Collation::Binary && type != ValueTag::Interval &&
         type != ValueTag::Array && type != ValueTag::Vector;
}

// Whether the rows of the table become rows of the result one by one.
bool keeps_rows_apart(const SelectStmt& select) {
  const auto combines = [](const SelectColumn& item) { return expr_contains_aggregate_or_window(item.expr); };
  return select.group_by.empty() && !select.having && !select.distinct &&
         std::ranges::none_of(select.columns, combines);
}

TableRead plan_read(const TableSchema& table, const SelectStmt& select, const StatementContext& statement) {
  TableRead read{.where = select.where_clause ? &*select.where_clause : nullptr,
                 .columns = find_block_columns(select, table)};
  read.first_by_key = !select.order_by.empty();
  if (select.limit && keeps_rows_apart(select) && (!read.first_by_key || orders_by_key(select, table)))
    read.limit = std::max<uint64_t>(RowWindow(select.offset, select.limit, statement).end(), 1);
  return read;
}

}  // namespace

Relation select_from_table(Txn& txn, const TableSchema& table, const SelectStmt& select,
                           const StatementContext& statement) {
  std::vector<Row> rows;
  scan_table(txn, table, plan_read(table, select, statement), statement,
             [&](std::string_view, Row& row) { rows.push_back(std::move(row)); });
  const std::vector<SourceColumn>& columns = source_columns(table);
  return process_select_rows(std::move(rows), {.select = select,
                                               .statement = statement,
                                               .source_columns = columns,
                                               .row_width = columns.size(),
                                               .where_applied = true,
                                               .scope = &table_scope(table)});
}

}  // namespace vorlane
