#include "sql/executor/window/sorted_window.h"

#include "sql/executor/sort/row_sorter.h"

namespace vorlane {

SortedWindow::SortedWindow(const WindowOrder& order, const ColumnRows& rows, const CancelFlag* cancel)
    : keys_(sort_columns(rows, order.keys)),
      partition_keys_(order.partition_keys),
      rows_(sorted_rows(keys_, rows.size(), UINT64_MAX, cancel)) {
  if (rows_.empty()) return;
  CancelTicker ticker(cancel);
  const auto keys = std::span(keys_).first(partition_keys_);
  if (!keys.empty())
    for (uint32_t i = 1; i < rows_.size(); ++i) {
      ticker.tick();
      if (compare_rows(keys, rows_[i - 1], keys, rows_[i]) != 0) ends_.push_back(i);
    }
  ends_.push_back(static_cast<uint32_t>(rows_.size()));
}

}  // namespace vorlane
