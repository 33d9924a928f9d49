#pragma once

#include <cstdint>
#include <vector>

#include "sql/executor/sort/sort_rows.h"

namespace vorlane {

// The first so many rows by one key, of all that are offered. They lie in a heap with the worst one on top.
// Which of equal rows stay, and in which order, follows from how it moves them, and results show it: of the
// values 5, 5 and 3 the first two are the 3 and the second 5.
class BestRows {
 public:
  // `count` is at least 1.
  BestRows(SortKey key, uint64_t count) : key_(key), count_(count) {}

  // Whether a row with this value is among the best so far.
  bool wants(const Value& value) const noexcept {
    return heap_.size() < count_ || compare_by_key(key_, value, heap_.front().value) < 0;
  }
  // For a row that it wants.
  void add(Value value, Row row);

  // In order.
  std::vector<Row> take(const CancelFlag* cancel) &&;

 private:
  struct Entry {
    Value value;
    Row row;
  };

  bool less(size_t a, size_t b) const noexcept {
    return compare_by_key(key_, heap_[a].value, heap_[b].value) < 0;
  }
  void raise_last() noexcept;
  void sink_top() noexcept;

  const SortKey key_;
  const uint64_t count_;
  std::vector<Entry> heap_;  // the children of place i are at 2i + 1 and 2i + 2
};

}  // namespace vorlane
