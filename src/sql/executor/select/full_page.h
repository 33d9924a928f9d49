#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "sql/executor/sort/row_sorter.h"
#include "sql/planner/join_plan.h"

namespace vorlane {

// Tells when a page is full of rows with the first value that there is: ORDER BY puts no other before them.
// With thousands of bills that are not closed, `ORDER BY b.closed LIMIT 20` ends after 20 of them.
class FullPage {
 public:
  // Where the rows of the joins are those of the block, and ORDER BY says no more than `first_rows`. `rows`
  // are of its source.
  FullPage(const JoinPlan& plan, const ColumnRows& rows, uint64_t wanted)
      : first_column_(plan.sources[plan.first_rows->source].first_column),
        sort_by_(as_sort_by(plan.first_rows->order_by)),
        wanted_(wanted) {
    const std::vector<SortColumn> keys = sort_columns(rows, sort_by_);
    // Where the first value is no frequent one, it is not worth the search.
    if (find_first(keys, std::min(rows.size(), kSample)).second > 1) {
      const uint32_t first_of_all = find_first(keys, rows.size()).first;
      first_row_ = rows.take({&first_of_all, 1});
      first_ = sort_columns(first_row_, sort_by_);
    }
  }

  bool is_full_with(const Batch& joined) {
    if (first_.empty()) return false;
    offered_.clear();
    for (const auto& [column, key] : sort_by_)
      offered_.push_back({joined.columns[first_column_ + column], key});
    for (const uint16_t row : joined.rows) count_ += compare_rows(offered_, row, first_, 0) == 0;
    return count_ >= wanted_;
  }

 private:
  static constexpr size_t kSample = 256;

  // The first of so many rows, and how many are equal to it.
  static std::pair<uint32_t, size_t> find_first(std::span<const SortColumn> keys, size_t rows) {
    std::pair<uint32_t, size_t> first{0, 0};
    for (uint32_t row = 0; row < rows; ++row) {
      const auto order = compare_rows(keys, row, keys, first.first);
      if (order < 0) first = {row, 0};
      first.second += order <= 0;
    }
    return first;
  }

  const uint32_t first_column_;
  const std::vector<SortBy> sort_by_;
  const uint64_t wanted_;
  uint64_t count_ = 0;
  ColumnRows first_row_{0};
  std::vector<SortColumn> first_, offered_;  // `first_` is empty where no page will be full
};

}  // namespace vorlane
