#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "sql/executor/row_batch.h"
#include "sql/value/value.h"

namespace vorlane {

// Many rows of the same width, one behind the other: half the memory of so many Rows, and nothing is moved
// when there are more.
class PackedRows {
 public:
  PackedRows() = default;
  explicit PackedRows(size_t width) noexcept : width_(width) {}

  // Appends one value after the other to a new row. It must get as many as the rows are wide.
  class NewRow {
   public:
    void push_back(Value value) { block_.push_back(std::move(value)); }

   private:
    friend class PackedRows;
    explicit NewRow(std::vector<Value>& block) noexcept : block_(block) {}
    std::vector<Value>& block_;
  };
  NewRow add() {
    if (size_ % kRowsInBlock == 0) blocks_.emplace_back().reserve(size_ == 0 ? 0 : kRowsInBlock * width_);
    ++size_;
    return NewRow(blocks_.back());
  }
  void add(std::span<Value> row) {
    NewRow added = add();
    for (Value& value : row) added.push_back(std::move(value));
  }

  size_t size() const noexcept { return size_; }
  size_t width() const noexcept { return width_; }
  std::span<const Value> operator[](size_t row) const noexcept {
    return {blocks_[row / kRowsInBlock].data() + row % kRowsInBlock * width_, width_};
  }

 private:
  static constexpr size_t kRowsInBlock = 1024;

  size_t width_ = 0;
  size_t size_ = 0;
  std::vector<std::vector<Value>> blocks_;  // only the first one grows: few rows shall not cost much
};

// Keeps the rows.
inline RowSink append_to(PackedRows& rows) {
  return [&rows](std::span<Row> more) {
    for (Row& row : more) rows.add(row);
    return true;
  };
}

}  // namespace vorlane
