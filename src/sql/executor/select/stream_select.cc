#include "sql/executor/select/stream_select.h"

#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/block.h"
#include "sql/planner/table_columns.h"
#include "sql/planner/table_select.h"
#include "sql/schema/table_scope.h"

namespace vorlane {
namespace {

void stream_plain_output(TableScan& scan, const TableSelect::PlainOutput& output,
                         const std::function<void(Row&)>& visit) {
  Row row;
  while (scan.next()) {
    row.resize(output.columns.size());
    scan.decode_with(output.decoder, row);
    visit(row);
  }
}

void stream_projected(TableScan& scan, const SelectBlock& block, const std::function<void(Row&)>& visit) {
  const RowProducer produce = block.project([&](const RowSink& sink) { scan.hand_to(sink); });
  produce([&](std::span<Row> rows) {
    for (Row& row : rows) visit(row);
    return true;
  });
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
    stream_projected(scan, SelectBlock(plan.select, source_columns(table), table_scope(table), context),
                     visit);
  return true;
}

}  // namespace vorlane
