#pragma once

#include <functional>
#include <iterator>
#include <span>
#include <vector>

#include "sql/value/column_rows.h"

namespace vorlane {

// Takes rows that come some at a time, and says whether it wants more. It may move them away; what it leaves
// is used again for the next ones.
using RowSink = std::function<bool(std::span<Row>)>;

// Hands the rows of a source to the sink that it gets, until that wants no more.
using RowProducer = std::function<void(const RowSink&)>;

// Hands rows to a sink, so many at a time that a call costs nothing and the rows are still in the cache.
class RowBatch {
 public:
  explicit RowBatch(const RowSink& sink) : sink_(sink) {}

  // A row to be filled, without values. It is good until the next call.
  Row& next() {
    if (used_ == kSize) flush();
    if (used_ == rows_.size()) rows_.emplace_back();
    Row& row = rows_[used_++];
    row.clear();
    return row;
  }

  // To be called at the end.
  void flush() {
    if (used_ > 0 && !is_closed_) is_closed_ = !sink_({rows_.data(), used_});
    used_ = 0;
  }

  // Whether the sink wants no more rows.
  bool is_closed() const noexcept { return is_closed_; }

 private:
  static constexpr size_t kSize = 256;

  const RowSink& sink_;
  std::vector<Row> rows_;
  size_t used_ = 0;
  bool is_closed_ = false;
};

// Rows that are there already, as one batch. They outlive the producer.
inline RowProducer all_at_once(std::vector<Row>& rows) {
  return [&rows](const RowSink& sink) { sink(rows); };
}

// Keeps the rows.
inline RowSink append_to(std::vector<Row>& rows) {
  return [&rows](std::span<Row> more) {
    rows.insert(rows.end(), std::make_move_iterator(more.begin()), std::make_move_iterator(more.end()));
    return true;
  };
}

// Between rows and batches.

inline RowProducer as_rows(BatchProducer produce) {
  return [produce = std::move(produce)](const RowSink& sink) {
    std::vector<Row> rows;
    produce([&](Batch& batch) {
      rows.resize(batch.rows.size());
      for (size_t i = 0; i < rows.size(); ++i) batch.read_row(batch.rows[i], rows[i]);
      return sink(rows);
    });
  };
}

// The sink outlives it.
inline RowSink as_row_sink(const BatchSink& sink) {
  return [&sink](std::span<Row> rows) {
    if (rows.empty()) return true;
    ColumnRows columns(rows.front().size());
    for (Row& row : rows) columns.append_row(row);
    return columns.hand_to(sink);
  };
}

inline BatchProducer as_batches(RowProducer produce) {
  return [produce = std::move(produce)](const BatchSink& sink) { produce(as_row_sink(sink)); };
}

}  // namespace vorlane
