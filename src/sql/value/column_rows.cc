#include "sql/value/column_rows.h"

#include <algorithm>

#include "base/error.h"
#include "base/scratch.h"

namespace vorlane {

ColumnRows::ColumnRows(size_t width, std::vector<Row> rows) : columns_(width) {
  for (Row& row : rows) {
    VORLANE_CHECK(row.size() == width, "a row has not a value for each column");
    append_row(row);
  }
}

void ColumnRows::add_column(ColumnBuffer column) { columns_.push_back(std::move(column)); }
void ColumnRows::narrow(size_t width) { columns_.resize(width); }

size_t ColumnRows::bytes() const noexcept {
  size_t bytes = 0;
  for (const ColumnBuffer& column : columns_) bytes += column.bytes();
  return bytes;
}

void ColumnRows::read_row(size_t row, Row& values) const {
  values.resize(width());
  for (size_t i = 0; i < width(); ++i) values[i] = at(row, i);
}

std::vector<Row> ColumnRows::to_rows() const {
  std::vector<Row> rows(size_);
  for (size_t row = 0; row < size_; ++row) read_row(row, rows[row]);
  return rows;
}

void ColumnRows::append(const Batch& batch) {
  const bool is_single = size_ == 0 && batch.rows.size() == 1;  // and so needs no arrays
  for (size_t i = 0; i < width(); ++i) {
    if (is_single)
      columns_[i].push_back(batch.columns[i].at(batch.rows.front()));
    else if (batch.rows.size() == batch.size)
      columns_[i].append(batch.columns[i], batch.size);
    else
      columns_[i].append(batch.columns[i], batch.rows);
  }
  size_ += batch.rows.size();
}

void ColumnRows::append(const ColumnRows& other) {
  if (other.empty()) return;
  for (size_t i = 0; i < width(); ++i) columns_[i].append(other.column(i), other.size_);
  size_ += other.size_;
}

void ColumnRows::append(const ColumnRows& other, std::span<const uint32_t> rows) {
  for (size_t i = 0; i < width(); ++i) columns_[i].append(other.column(i), rows);
  size_ += rows.size();
}

void ColumnRows::append_row(std::span<Value> values) {
  for (size_t i = 0; i < width(); ++i) columns_[i].push_back(std::move(values[i]));
  ++size_;
}

void ColumnRows::clear() noexcept {
  for (ColumnBuffer& column : columns_) column.clear();
  size_ = 0;
}

ColumnRows ColumnRows::take(std::span<const uint32_t> rows) const {
  std::vector<ColumnBuffer> taken(width());
  for (size_t i = 0; i < width(); ++i) taken[i].append(column(i), rows);
  return {std::move(taken), rows.size()};
}

bool ColumnRows::hand_to(const BatchSink& sink) const {
  Scratch<Batch> batch;
  batch->columns.resize(width());
  for (size_t first = 0; first < size_; first += kBatchSize) {
    batch->select_all(std::min(kBatchSize, size_ - first));
    for (size_t i = 0; i < width(); ++i) batch->columns[i] = column(i).from_row(first);
    if (!sink(*batch)) return false;
  }
  return true;
}

bool ColumnRows::hand_to(const BatchSink& sink, std::span<const uint32_t> rows) const {
  std::vector<ColumnBuffer> gathered(width());
  Scratch<Batch> batch;
  batch->columns.resize(width());
  for (size_t first = 0; first < rows.size(); first += kBatchSize) {
    batch->select_all(std::min(kBatchSize, rows.size() - first));
    for (size_t i = 0; i < width(); ++i) {
      gathered[i].gather(column(i), rows.subspan(first, batch->size));
      batch->columns[i] = gathered[i].view();
    }
    if (!sink(*batch)) return false;
  }
  return true;
}

BatchSink append_to(ColumnRows& rows) {
  return [&rows](Batch& batch) {
    rows.append(batch);
    return true;
  };
}

BatchProducer batches_of(const ColumnRows& rows) {
  return [&rows](const BatchSink& sink) { rows.hand_to(sink); };
}

}  // namespace vorlane
