#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "vector/vector_set.h"

namespace vorlane {

// An indexed column in one state of its table. It never changes, and any thread may search it.
//
// The vectors lie in layers, which states share: first a large one, then ever smaller ones with the rows that
// have changed since. No row is seen in more than one.
class ColumnIndex {
 public:
  // When more rows have changed, all layers become one. So many are searched without a graph anyway.
  static constexpr size_t kMostChangedRows = 20'000;

  ColumnIndex(RowVectors all, Metric metric, const CancelFlag* cancel);
  ColumnIndex(std::shared_ptr<const VectorSet> vectors, std::vector<int64_t> without_vector);

  // The state in which the rows `changed`, which ascend, are as `rows` has them, or gone.
  ColumnIndex with_changes(std::span<const int64_t> changed, RowVectors rows, const CancelFlag* cancel) const;

  // The nearest first, and at one distance by id. Fails with `FennoxError` for a query that is unfit.
  std::vector<Neighbour> search(const ColumnSearch& search) const;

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
    explicit Layer(std::shared_ptr<const VectorSet> vectors);

    void hide(std::span<const int64_t> rows);
    size_t size() const noexcept { return index->size() - hidden.size(); }

    std::shared_ptr<const VectorSet> set;
    std::shared_ptr<const AnnIndex> index;  // of the set, be it without its graph
    std::vector<int64_t> hidden;            // ascending: its rows that have changed since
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
