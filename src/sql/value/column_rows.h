#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "sql/value/batch.h"
#include "sql/value/column_buffer.h"

namespace vorlane {

// Rows that are kept, as columns: a result, a side of a join, what waits to be sorted. A column that nobody
// reads costs nothing. While nobody adds to them, any number of threads may read them.
class ColumnRows {
 public:
  ColumnRows() = default;
  explicit ColumnRows(size_t width) : columns_(width) {}
  // Of columns that have `size` rows each.
  ColumnRows(std::vector<ColumnBuffer> columns, size_t size) noexcept
      : columns_(std::move(columns)), size_(size) {}
  ColumnRows(size_t width, std::vector<Row> rows);

  size_t size() const noexcept { return size_; }
  bool empty() const noexcept { return size_ == 0; }
  size_t width() const noexcept { return columns_.size(); }
  size_t bytes() const noexcept;

  // Good until rows are added.
  Column column(size_t position) const noexcept { return columns_[position].view(); }
  Value at(size_t row, size_t position) const { return column(position).at(row); }

  // Into a row that may be used again.
  void read_row(size_t row, Row& values) const;
  std::vector<Row> to_rows() const;

  // What has more columns than these rows loses the last ones.
  void append(const Batch& batch);
  void append(const ColumnRows& other);
  void append(const ColumnRows& other, std::span<const uint32_t> rows);
  void append_row(std::span<Value> values);  // moves them away

  // Behind the others; it has as many rows.
  void add_column(ColumnBuffer column);
  // Lets go of all columns but the first.
  void narrow(size_t width);
  // Lets go of the values in this one, which nobody reads any more.
  void empty_column(size_t position) { columns_[position] = {}; }

  // Keeps the width and the memory.
  void clear() noexcept;

  // A copy of the rows with these numbers, in this order.
  ColumnRows take(std::span<const uint32_t> rows) const;

  // All rows, or those with these numbers. False when the sink wants no more.
  bool hand_to(const BatchSink& sink) const;
  bool hand_to(const BatchSink& sink, std::span<const uint32_t> rows) const;

 private:
  std::vector<ColumnBuffer> columns_;
  size_t size_ = 0;
};

// The rows outlive both.

BatchSink append_to(ColumnRows& rows);
BatchProducer batches_of(const ColumnRows& rows);

}  // namespace vorlane
