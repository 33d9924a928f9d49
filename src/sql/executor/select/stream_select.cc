#include "sql/executor/select/stream_select.h"

#include <utility>

#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/block.h"
#include "sql/executor/select/select_from_table.h"
#include "sql/executor/subquery/prepared_select.h"
#include "sql/planner/table_columns.h"
#include "sql/schema/table_scope.h"

namespace vorlane {
namespace {

constexpr size_t kRowsAtOnce = 256;

// Whether the block over all rows gives what it gives over any pieces of them, one after the other.
bool can_run_in_pieces(const SelectStmt& select) {
  return select.from.is_named() && select.joins.empty() && select.order_by.empty() && !select.limit &&
         !select.offset && keeps_rows_apart(select) && !contains_subquery(select);
}

}  // namespace

bool stream_select(const QueryContext& queries, const SelectQuery& query,
                   const std::function<void(Row&)>& visit) {
  const SelectStmt* const select = query.body.as<SelectStmt>();
  if (!query.ctes.empty() || select == nullptr || !can_run_in_pieces(*select)) return false;
  const TablePtr table = queries.catalog.find_table(select->from.name);
  if (table == nullptr) return false;

  const SelectRowsContext block = {.select = *select,
                                   .statement = queries.context,
                                   .source_columns = source_columns(*table),
                                   .row_width = table->columns.size(),
                                   .where_applied = true,
                                   .scope = &table_scope(*table)};
  std::vector<Row> piece;
  const auto hand_on = [&] {
    Relation made = process_select_rows(std::exchange(piece, {}), block);
    for (Row& row : made.rows) visit(row);
  };
  const TableRead read = {.where = select->where_clause ? &*select->where_clause : nullptr,
                          .columns = find_block_columns(*select, *table)};
  scan_table(queries.txn, *table, read, queries.context, [&](std::string_view, Row& row) {
    piece.push_back(std::move(row));
    if (piece.size() == kRowsAtOnce) hand_on();
  });
  hand_on();
  return true;
}

}  // namespace vorlane
