#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "sql/executor/sort/sort_columns.h"
#include "sql/value/column_rows.h"

namespace vorlane {

// Which of equal rows are among the first, and in which order.
enum class Ties : uint8_t {
  Stable,  // as they came
  // As a heap leaves them that has the worst of the first rows on top. Results show it: of the values 5, 5
  // and 3 the first two are the 3 and the second 5.
  AsHeap,
};

// The keys with their values in these rows.
std::vector<SortColumn> sort_columns(const ColumnRows& rows, std::span<const SortBy> sort_by);

// Takes rows as they come, and then gives the first `limit` of them in order. It never keeps many more than
// these. The keys outlive it.
class RowSorter {
 public:
  RowSorter(size_t width, std::span<const SortBy> sort_by, uint64_t limit, Ties ties,
            const CancelFlag* cancel)
      : sort_by_(sort_by), limit_(limit), ties_(ties), cancel_(cancel), rows_(width) {}

  // Takes rows until none that is still to come can be among the first: no value comes before a NULL.
  BatchSink sink();
  // Nor before these, one for each key.
  void expect_least(ColumnRows keys);

  // Whether none behind these rows, which are to be taken next, can be among the first: all come in the order
  // of so many of the first keys, and equal ones stay as they came.
  bool is_full_before_last(const Batch& batch, size_t keys) const;

  // Once, with the first `width` columns.
  void hand_to(const BatchSink& sink, size_t width);

 private:
  void add(Batch& batch);
  void count_least();
  void keep_best();
  void leave_out_worse(Batch& batch);

  const std::span<const SortBy> sort_by_;
  const uint64_t limit_;
  const Ties ties_;
  const CancelFlag* const cancel_;
  ColumnRows rows_;
  // The keys of the last of those rows that stayed when others were dropped; empty before that. If LIMIT 3
  // has kept 1, 2 and 5, neither a 7 nor another 5 can be among the first three.
  ColumnRows worst_row_;
  std::vector<SortColumn> worst_, offered_;
  ColumnRows least_keys_;
  std::vector<SortColumn> least_;  // empty: there is none but NULL
  uint32_t counted_ = 0;           // of the rows,
  uint64_t least_rows_ = 0;        // and those before which none can come
};

}  // namespace vorlane
