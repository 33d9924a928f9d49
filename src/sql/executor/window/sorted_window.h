#pragma once

#include <span>
#include <vector>

#include "sql/executor/row_evaluator.h"
#include "sql/executor/sort/sort_rows.h"

namespace vorlane {

// How a window partitions and orders the rows.
struct WindowOrder {
  std::vector<Expr> exprs;  // of PARTITION BY, then those of ORDER BY; bound
  std::vector<SortKey> keys;
  size_t partition_keys;

  WindowOrder(const WindowSpec& spec, const RowEvaluator& evaluate);

  // Whether both put all rows in the same order, so that one sort serves them. Only columns are sure to: what
  // is computed may come out differently the next time.
  bool is_same_as(const WindowOrder& other) const;
};

// The rows in the order of a window. Each partition is a stretch of them.
class SortedWindow {
 public:
  SortedWindow(const WindowOrder& order, const std::vector<Row>& rows, const RowEvaluator& evaluate);

  const SortValues& keys() const noexcept { return keys_; }
  size_t partitions() const noexcept { return ends_.size(); }
  // The numbers of its rows.
  std::span<const uint32_t> partition(size_t number) const noexcept {
    const size_t begin = number == 0 ? 0 : ends_[number - 1];
    return {rows_.data() + begin, ends_[number] - begin};
  }

 private:
  SortValues keys_;
  std::vector<uint32_t> rows_;
  std::vector<uint32_t> ends_;  // of the partitions
};

}  // namespace vorlane
