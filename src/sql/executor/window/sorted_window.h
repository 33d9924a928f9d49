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

  bool operator==(const WindowOrder&) const = default;
};

// The rows in the order of a window. Each partition is a stretch of them. The values that order them must
// stay.
class SortedWindow {
 public:
  SortedWindow(const WindowOrder& order, const ColumnRows& rows, const CancelFlag* cancel);

  // The keys of ORDER BY.
  std::span<const SortColumn> order() const noexcept { return std::span(keys_).subspan(partition_keys_); }
  size_t partitions() const noexcept { return ends_.size(); }
  // The numbers of its rows.
  std::span<const uint32_t> partition(size_t number) const noexcept {
    const size_t begin = number == 0 ? 0 : ends_[number - 1];
    return {rows_.data() + begin, ends_[number] - begin};
  }

 private:
  std::vector<SortColumn> keys_;
  size_t partition_keys_;
  LargeVector<uint32_t> rows_;
  std::vector<uint32_t> ends_;  // of the partitions
};

}  // namespace vorlane
