#include "sql/executor/scan/scan_table.h"

#include "sql/encoding/key_codec.h"

namespace vorlane {

TableScan::TableScan(Txn& txn, const TableRead& read, BoundRead bound, const StatementContext& context,
                     uint64_t limit)
    : context_(context),
      direction_(bound.direction),
      ordering_key_columns_(bound.ordering_key_columns),
      rows_(txn, read.table(), std::move(bound.path), bound.direction),
      reader_(rows_.answer_where() ? read.reader() : read.filtering_reader(context)),
      left_(bound.comes_in_order ? limit : UINT64_MAX) {}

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
