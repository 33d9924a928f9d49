#include "sql/executor/window/sorted_window.h"

#include "sql/executor/sort/row_sorter.h"

namespace vorlane {

SortedWindow::SortedWindow(const WindowOrder& order, const ColumnRows& rows, const CancelFlag* cancel) {
  const std::vector<SortColumn> keys = sort_columns(rows, order.keys);
  rows_ = sorted_rows(keys, rows.size(), UINT64_MAX, cancel);
  if (rows_.empty()) return;
  changes_.resize(rows_.size());
  mark_changes(std::span(keys).first(order.partition_keys), rows_, changes_, cancel);
  for (uint32_t i = 1; i < rows_.size(); ++i)
    if (changes_[i] != 0) ends_.push_back(i);
  ends_.push_back(static_cast<uint32_t>(rows_.size()));
  mark_changes(std::span(keys).subspan(order.partition_keys), rows_, changes_, cancel);
}

}  // namespace vorlane
