#include "sql/executor/select/stream_select.h"

#include <algorithm>

#include "sql/executor/scan/scan_table.h"
#include "sql/executor/select/block.h"
#include "sql/planner/table_columns.h"
#include "sql/planner/table_select.h"
#include "sql/schema/table_scope.h"

namespace vorlane {
namespace {

void stream_plain_output(Txn& txn, const TableSelect& plan, const StatementContext& context,
                         const std::function<void(Row&)>& visit) {
  const RowWindow window(plan.select.offset, plan.select.limit, context);
  TableScan scan(txn, plan.read, context, std::max<uint64_t>(window.end(), 1));
  Row row;
  for (uint64_t number = 0; scan.next(); ++number) {
    row.resize(plan.plain->columns.size());
    scan.decode_with(plan.plain->decoder, row);
    if (number >= window.offset && number < window.end()) visit(row);
  }
}

void stream_projected(TableScan& scan, const SelectBlock& block, const std::function<void(Row&)>& visit) {
  const RowProducer produce = as_rows(block.project([&](const BatchSink& sink) { scan.hand_to(sink); }));
  produce([&](std::span<Row> rows) {
    for (Row& row : rows) visit(row);
    return true;
  });
}

}  // namespace

bool stream_select(Txn& txn, const TableSelect& plan, const StatementContext& context,
                   const std::function<void(Row&)>& visit) {
  if (plan.plain) {
    stream_plain_output(txn, plan, context, visit);
    return true;
  }
  if (!can_run_in_pieces(plan.select)) return false;
  const TableSchema& table = plan.read.table();
  TableScan scan(txn, plan.read, context);
  stream_projected(scan, SelectBlock(plan.select, source_columns(table), table_scope(table), context), visit);
  return true;
}

}  // namespace vorlane
