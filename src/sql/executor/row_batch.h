#pragma once

#include <functional>
#include <iterator>
#include <span>
#include <vector>

#include "sql/value/value.h"

namespace vorlane {

// Takes rows that come some at a time. It may move them away; what it leaves is used again for the next ones.
using RowSink = std::function<void(std::span<Row>)>;

// Hands all rows of a source to the sink that it gets.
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
    if (used_ > 0) sink_({rows_.data(), used_});
    used_ = 0;
  }

 private:
  static constexpr size_t kSize = 256;

  const RowSink& sink_;
  std::vector<Row> rows_;
  size_t used_ = 0;
};

// Keeps the rows.
inline RowSink append_to(std::vector<Row>& rows) {
  return [&rows](std::span<Row> more) {
    rows.insert(rows.end(), std::make_move_iterator(more.begin()), std::make_move_iterator(more.end()));
  };
}

}  // namespace vorlane
