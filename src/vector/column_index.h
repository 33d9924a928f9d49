#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/eager.h"
#include "vector/vector_set.h"

namespace vorlane {

// An indexed column in one state of its table. It never changes, and any thread may search it.
//
// Each commit that changes a vector makes a new state, while others still search the old one. A million
// vectors are too many to be copied for that, so the states share them, in layers:
//
//   the column is read       1,000,000
//   2 rows change            1,000,000 without these two, and 2
//   100 rows are added       1,000,000 and 102: a layer that is small beside those behind it joins them
//   3 more                   1,000,000, 102 and 3
//   20,001 rows differ       one layer again
//
// No row is seen in more than one of them.
class ColumnIndex {
 public:
  // When more rows have changed, all layers become one. So many are searched without a graph anyway.
  static constexpr size_t kMostChangedRows = unless_eager(20'000, 10);

  ColumnIndex(RowVectors all, Metric metric, const CancelFlag* cancel);
  ColumnIndex(std::shared_ptr<const VectorSet> vectors, std::vector<int64_t> without_vector);

  // The state in which the rows `changed`, which ascend, are as `rows` has them, or gone.
  ColumnIndex with_changes(std::span<const int64_t> changed, RowVectors rows, const CancelFlag* cancel) const;

  // The nearest first, and at one distance by id. Fails with `FennoxError` for a query that is unfit.
  std::vector<Neighbour> search(const ColumnSearch& search) const;

  // About how many rows satisfy the filters of a search.
  size_t count(std::span<const ColumnFilter> filters) const;

  size_t size() const noexcept;                                     // how many vectors a search can find
  bool has_unfit_rows() const noexcept { return !unfit_.empty(); }  // which it cannot
  std::span<const int64_t> rows_without_vector() const noexcept { return without_vector_; }
  std::optional<int64_t> largest_id() const;  // of a row that it can find; nothing unless that is 0 or more
  size_t memory_size() const noexcept;

  // The first layer; null when there is no vector.
  const VectorSet* large_set() const noexcept;
  // Whether that is just what reading the column gives.
  bool is_as_read() const noexcept { return is_as_read_; }

 private:
  struct Layer {
    void hide(std::span<const int64_t> rows);
    size_t size() const noexcept { return set->index()->size() - hidden.size(); }

    std::shared_ptr<const VectorSet> set;
    std::vector<int64_t> hidden;  // ascending: its rows that have changed since
  };

  void add_layer(CodedRows rows, const CancelFlag* cancel);
  size_t first_layer_to_merge() const;
  void merge_layers(size_t first, const CancelFlag* cancel);

  Metric metric_;
  std::vector<Layer> layers_;            // none is empty
  std::vector<int64_t> without_vector_;  // ascending
  std::vector<int64_t> unfit_;           // likewise
  bool is_as_read_ = true;
};

}  // namespace vorlane
