#include "sql/executor/window/sorted_window.h"

namespace vorlane {

SortedWindow::SortedWindow(const WindowOrder& order, std::span<const Row> rows, const CancelFlag* cancel)
    : keys_(order.keys, rows, order.columns), rows_(sorted_rows(keys_, UINT64_MAX, cancel)) {
  if (rows_.empty()) return;
  CancelTicker ticker(cancel);
  if (order.partition_keys > 0)
    for (uint32_t i = 1; i < rows_.size(); ++i) {
      ticker.tick();
      if (!keys_.equal(rows_[i - 1], rows_[i], 0, order.partition_keys)) ends_.push_back(i);
    }
  ends_.push_back(static_cast<uint32_t>(rows_.size()));
}

}  // namespace vorlane
