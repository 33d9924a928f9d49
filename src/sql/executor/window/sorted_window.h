#pragma once

#include <span>
#include <vector>

#include "sql/executor/sort/sort_columns.h"
#include "sql/value/column_rows.h"

namespace vorlane {

// How a window partitions and orders rows: by columns of theirs.
struct WindowOrder {
  std::vector<SortBy> keys;  // of PARTITION BY, then those of ORDER BY
  size_t partition_keys = 0;

  bool has_order_by() const noexcept { return keys.size() > partition_keys; }
  bool operator==(const WindowOrder&) const = default;
};

// The rows in the order of a window. Each partition is a stretch of them.
class SortedWindow {
 public:
  SortedWindow(const WindowOrder& order, const ColumnRows& rows, const CancelFlag* cancel);

  size_t partitions() const noexcept { return ends_.size(); }
  // The numbers of its rows.
  std::span<const uint32_t> partition(size_t number) const noexcept { return part(rows_, number); }
  // For each of these rows whether ORDER BY tells it from the one before.
  std::span<const uint8_t> changes(size_t number) const noexcept { return part(changes_, number); }

 private:
  template <class T>
  std::span<const T> part(const LargeVector<T>& of_rows, size_t number) const noexcept {
    const size_t begin = number == 0 ? 0 : ends_[number - 1];
    return std::span(of_rows).subspan(begin, ends_[number] - begin);
  }

  LargeVector<uint32_t> rows_;
  LargeVector<uint8_t> changes_;
  std::vector<uint32_t> ends_;  // of the partitions
};

}  // namespace vorlane
