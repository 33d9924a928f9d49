#include "sql/executor/scan/scan_table.h"

#include "sql/encoding/key_codec.h"

namespace vorlane {

TableScan::TableScan(Txn& txn, const TableRead& read, ChosenRead chosen, const StatementContext& context)
    : context_(context),
      direction_(chosen.direction),
      ordering_key_columns_(chosen.ordering_key_columns),
      rows_(txn, read.table(), std::move(chosen.path), chosen.direction),
      reader_(rows_.answer_where() ? read.reader() : read.filtering_reader(context)),
      left_(chosen.limit) {}

void TableScan::hand_to(const BatchSink& sink) {
  const RowSink row_sink = as_row_sink(sink);
  RowBatch batch(row_sink);
  while (!batch.is_closed() && next()) std::swap(decode(), batch.next());
  batch.flush();
}

// Of rows that are equal in the order, those with the smallest keys are the first, and going backward they
// come last.
void TableScan::remember_last() {
  std::string_view rest = key();
  for (size_t part = 0; part < ordering_key_columns_; ++part) skip_key_value(rest);
  if (!rest.empty()) equal_prefix_ = key().substr(0, key().size() - rest.size());
}

bool TableScan::next_equal() {
  while (!equal_prefix_.empty() && rows_.next() && key().starts_with(equal_prefix_))
    if (passes()) return true;
  equal_prefix_.clear();
  return false;
}

}  // namespace vorlane
