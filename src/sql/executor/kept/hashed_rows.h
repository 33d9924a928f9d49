#pragma once

#include <functional>
#include <span>
#include <utility>
#include <vector>

#include "sql/executor/join/join_index.h"
#include "sql/value/column_rows.h"

namespace vorlane {

// The rows of a source, which are read once for many runs, and found by what is equal to their keys. It
// serves one thread at a time.
class HashedRows {
 public:
  // The keys have the numbers of columns, of the rows or of what `values_of` makes of them.
  HashedRows(ColumnRows all, std::vector<std::vector<JoinKey>> look_ups, const CancelFlag* cancel,
             const std::function<BatchProducer(const ColumnRows&)>& values_of = batches_of)
      : rows_(std::move(all)), index_(values_of(rows_), std::move(look_ups), cancel) {}
  HashedRows(const HashedRows&) = delete;
  HashedRows& operator=(const HashedRows&) = delete;

  const ColumnRows& rows() const noexcept { return rows_; }

  // The numbers of the rows, ascending. Good until the next call.
  std::span<const uint32_t> find(std::span<const Value> left) { return index_.find(left); }

  size_t index_bytes() const noexcept { return index_.bytes(); }

 private:
  const ColumnRows rows_;
  JoinIndexes index_;
};

}  // namespace vorlane
