#include "sql/executor/sort/row_sorter.h"

#include <algorithm>

#include "base/eager.h"

namespace vorlane {
namespace {

// The numbers of the best `count` of so many rows, as they lie in a heap that takes one row after the other.
// The children of place i are at 2i + 1 and 2i + 2. Rows that lie like this already stay where they are.
LargeVector<uint32_t> heap_of_best(std::span<const SortColumn> keys, size_t rows, uint64_t count,
                                   const CancelFlag* cancel) {
  const auto less = [&](uint32_t a, uint32_t b) { return compare_rows(keys, a, keys, b) < 0; };
  LargeVector<uint32_t> heap(std::min<uint64_t>(rows, count));
  CancelTicker ticker(cancel);
  for (uint32_t row = 0; row < heap.size(); ++row) {
    ticker.tick();
    size_t place = row;
    for (; place > 0 && less(heap[(place - 1) / 2], row); place = (place - 1) / 2)
      heap[place] = heap[(place - 1) / 2];
    heap[place] = row;
  }
  for (auto row = static_cast<uint32_t>(heap.size()); row < rows; ++row) {
    ticker.tick();
    if (!less(row, heap.front())) continue;
    size_t place = 0;
    for (size_t child = 1; child < heap.size(); place = child, child = 2 * place + 1) {
      if (child + 1 < heap.size() && !less(heap[child + 1], heap[child])) ++child;
      if (!less(row, heap[child])) break;
      heap[place] = heap[child];
    }
    heap[place] = row;
  }
  return heap;
}

// Leaves out the rows whose value plainly comes behind the bound. No NaN does.
template <class T>
void leave_out_behind(const SortColumn& column, T bound, std::vector<uint16_t>& rows) {
  const auto* const values = static_cast<const T*>(column.values.data);
  const auto leave_out = [&](const auto& is_behind) {
    std::erase_if(rows, [&](uint16_t row) { return is_behind(values[row]) && !column.values.is_null(row); });
  };
  if (column.key.descending)
    leave_out([bound](T value) { return value < bound; });
  else
    leave_out([bound](T value) { return value > bound; });
}

}  // namespace

std::vector<SortColumn> sort_columns(const ColumnRows& rows, std::span<const SortBy> sort_by) {
  std::vector<SortColumn> keys;
  keys.reserve(sort_by.size());
  for (const auto& [column, key] : sort_by) keys.push_back({rows.column(column), key});
  return keys;
}

BatchSink RowSorter::sink() {
  return [this](Batch& batch) {
    if (limit_ > 0) add(batch);
    return limit_ == 0 || least_rows_ < limit_;
  };
}

void RowSorter::expect_least(ColumnRows keys) {
  least_keys_ = std::move(keys);
  for (uint32_t i = 0; i < sort_by_.size(); ++i) least_.push_back({least_keys_.column(i), sort_by_[i].key});
  least_rows_ = counted_ = 0;
  count_least();
}

bool RowSorter::is_full_before_last(const Batch& batch, size_t keys) const {
  if (batch.rows.empty() || limit_ == 0 || rows_.size() < limit_) return false;
  std::vector<SortColumn> offered;
  for (const auto& [column, key] : sort_by_.first(keys)) offered.push_back({batch.columns[column], key});
  return compare_rows(offered, batch.rows.back(), sort_columns(rows_, sort_by_.first(keys)), limit_ - 1) > 0;
}

void RowSorter::add(Batch& batch) {
  constexpr uint64_t kManyRows = unless_eager(256, 4);
  if (!worst_.empty()) leave_out_worse(batch);
  if (batch.rows.empty()) return;
  rows_.append(batch);
  count_least();
  if (rows_.size() / 2 >= std::max(limit_, kManyRows)) keep_best();
}

void RowSorter::keep_best() {
  const std::vector<SortColumn> keys = sort_columns(rows_, sort_by_);
  const LargeVector<uint32_t> best = ties_ == Ties::AsHeap ? heap_of_best(keys, rows_.size(), limit_, cancel_)
                                                           : sorted_rows(keys, rows_.size(), limit_, cancel_);
  worst_row_ = rows_.take({ties_ == Ties::AsHeap ? &best.front() : &best.back(), 1});
  worst_ = sort_columns(worst_row_, sort_by_);
  rows_ = rows_.take(best);
  counted_ = static_cast<uint32_t>(rows_.size());
}

void RowSorter::count_least() {
  const auto begins_with_nulls = [](const SortBy& by) { return by.key.nulls_first; };
  if (rows_.size() < limit_ || (least_.empty() && !std::ranges::all_of(sort_by_, begins_with_nulls))) return;
  const std::vector<SortColumn> keys = sort_columns(rows_, sort_by_);
  const auto is_least = [&](uint32_t row) {
    if (!least_.empty()) return compare_rows(keys, row, least_, 0) == 0;
    return std::ranges::all_of(keys, [row](const SortColumn& by) { return by.values.is_null(row); });
  };
  while (counted_ < rows_.size()) least_rows_ += is_least(counted_++);
}

void RowSorter::leave_out_worse(Batch& batch) {
  offered_.clear();
  for (const auto& [column, key] : sort_by_) offered_.push_back({batch.columns[column], key});
  // Most rows are settled by a number of the first key.
  const Column &first = offered_.front().values, &bound = worst_.front().values;
  if (first.type == bound.type && !bound.is_null(0)) {
    if (bound.form == Column::Numbers) leave_out_behind(offered_.front(), bound.numbers()[0], batch.rows);
    if (bound.form == Column::Reals) leave_out_behind(offered_.front(), bound.reals()[0], batch.rows);
  }
  std::erase_if(batch.rows, [&](uint16_t row) { return compare_rows(offered_, row, worst_, 0) >= 0; });
}

void RowSorter::hand_to(const BatchSink& sink, size_t width) {
  if (rows_.empty()) return;
  if (ties_ == Ties::AsHeap) keep_best();
  const LargeVector<uint32_t> order =
      sorted_rows(sort_columns(rows_, sort_by_), rows_.size(), limit_, cancel_);
  rows_.narrow(width);
  rows_.hand_to(
      [&](Batch& batch) {
        poll_cancel(cancel_);
        return sink(batch);
      },
      order);
}

}  // namespace vorlane
