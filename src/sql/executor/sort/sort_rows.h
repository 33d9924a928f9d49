#pragma once

#include <compare>
#include <cstdint>
#include <span>
#include <vector>

#include "base/cancel.h"
#include "sql/planner/sort_key.h"
#include "sql/value/value.h"

namespace vorlane {

std::weak_ordering compare_by_key(const SortKey& key, const Value& a, const Value& b) noexcept;

// Where the values lie by which rows are sorted: in a table beside the rows, or in the rows themselves. It
// refers to what its maker keeps.
class SortView {
 public:
  // `values` has one for every key, row after row.
  SortView(std::span<const SortKey> keys, std::span<const Value> values)
      : keys_(keys), values_(values.data()), size_(keys.empty() ? 0 : values.size() / keys.size()) {}

  // `columns` has the position of each key's values in a row.
  SortView(std::span<const SortKey> keys, std::span<const Row> rows, std::span<const uint32_t> columns)
      : keys_(keys), rows_(rows.data()), columns_(columns.data()), size_(rows.size()) {}

  size_t rows() const noexcept { return size_; }
  std::span<const SortKey> keys() const noexcept { return keys_; }
  const Value& value(size_t row, size_t key) const noexcept {
    return rows_ != nullptr ? rows_[row][columns_[key]] : values_[row * keys_.size() + key];
  }

  // Whether row a comes before row b.
  bool less(size_t a, size_t b) const noexcept;
  // Whether the keys from `begin` to before `end` hold the two rows equal.
  bool equal(size_t a, size_t b, size_t begin, size_t end) const noexcept;

 private:
  std::span<const SortKey> keys_;
  const Value* values_ = nullptr;
  const Row* rows_ = nullptr;  // null: the values lie beside the rows
  const uint32_t* columns_ = nullptr;
  size_t size_;
};

// The values by which rows are sorted: for each row one for every key, computed once.
class SortValues {
 public:
  SortValues(std::vector<SortKey> keys, size_t rows) : keys_(std::move(keys)) {
    values_.reserve(keys_.size() * rows);
  }

  // Row after row, and in each row key after key.
  void push_back(Value value) { values_.push_back(std::move(value)); }

  std::span<Value> of_row(size_t row) noexcept { return {values_.data() + row * keys_.size(), keys_.size()}; }
  operator SortView() const noexcept { return {keys_, values_}; }  // NOLINT: it is where they lie

  // Those of some of the rows.
  SortValues take(std::span<const uint32_t> rows);

 private:
  std::vector<SortKey> keys_;
  std::vector<Value> values_;
};

// The numbers of the first `limit` rows, in order. Rows that are equal keep their order.
std::vector<uint32_t> sorted_rows(const SortView& values, uint64_t limit, const CancelFlag* cancel);

// Keeps the rows with these numbers, in this order.
std::vector<Row> take_rows(std::vector<Row> rows, std::span<const uint32_t> order);

}  // namespace vorlane
