#include "sql/executor/select/stream_select.h"

#include <utility>

#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/block.h"
#include "sql/planner/table_columns.h"
#include "sql/planner/table_select.h"
#include "sql/schema/table_scope.h"

namespace vorlane {
namespace {

constexpr size_t kRowsAtOnce = 256;

// Whether the block over all rows gives what it gives over any pieces of them, one after the other.
bool can_run_in_pieces(const SelectStmt& select) {
  return select.order_by.empty() && !select.limit && !select.offset && keeps_rows_apart(select);
}

void stream_plain_output(TableScan& scan, const TableSelect::PlainOutput& output,
                         const std::function<void(Row&)>& visit) {
  Row row;
  while (scan.next()) {
    row.resize(output.columns.size());
    scan.decode_with(output.decoder, row);
    visit(row);
  }
}

void stream_pieces(TableScan& scan, const SelectBlock& block, const std::function<void(Row&)>& visit) {
  std::vector<Row> piece;
  const auto hand_on = [&] {
    Relation made = block.run_after_where(all_at_once(piece));
    piece.clear();
    for (Row& row : made.rows) visit(row);
  };
  while (scan.next()) {
    piece.push_back(std::move(scan.decode()));
    if (piece.size() == kRowsAtOnce) hand_on();
  }
  hand_on();
}

}  // namespace

bool stream_select(Txn& txn, const TableSelect& plan, const StatementContext& context,
                   const std::function<void(Row&)>& visit) {
  if (!can_run_in_pieces(plan.select)) return false;
  const TableSchema& table = plan.read.table();
  TableScan scan(txn, plan.read, context);
  if (plan.plain)
    stream_plain_output(scan, *plan.plain, visit);
  else
    stream_pieces(scan, SelectBlock(plan.select, source_columns(table), table_scope(table), context), visit);
  return true;
}

}  // namespace vorlane
