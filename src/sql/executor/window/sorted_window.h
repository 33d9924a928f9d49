#pragma once

#include <span>
#include <vector>

#include "sql/executor/sort/sort_rows.h"

namespace vorlane {

// How a window partitions and orders rows: by columns of theirs.
struct WindowOrder {
  std::vector<uint32_t> columns;  // of PARTITION BY, then those of ORDER BY
  std::vector<SortKey> keys;      // how each of them sorts
  size_t partition_keys = 0;

  bool operator==(const WindowOrder&) const = default;
};

// The rows in the order of a window. Each partition is a stretch of them. The values that order them must
// stay.
class SortedWindow {
 public:
  SortedWindow(const WindowOrder& order, std::span<const Row> rows, const CancelFlag* cancel);

  const SortView& keys() const noexcept { return keys_; }
  size_t partitions() const noexcept { return ends_.size(); }
  // The numbers of its rows.
  std::span<const uint32_t> partition(size_t number) const noexcept {
    const size_t begin = number == 0 ? 0 : ends_[number - 1];
    return {rows_.data() + begin, ends_[number] - begin};
  }

 private:
  SortView keys_;
  std::vector<uint32_t> rows_;
  std::vector<uint32_t> ends_;  // of the partitions
};

}  // namespace vorlane
