#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "ann/filter.h"

namespace vorlane {

struct PointRange {
  uint32_t begin = 0;
  uint32_t end = 0;

  uint32_t size() const noexcept { return end - begin; }
  bool contains(uint32_t point) const noexcept { return point - begin < size(); }
};

// The points of an index, grouped by their attribute codes. A cell is a range of points that are equal in all
// of them, so a filter passes it whole or not at all.
class Cells {
 public:
  Cells() = default;

  // `values` has the codes of one cell after the other; `starts` the first point of each, then the end.
  Cells(size_t attribute_count, std::vector<uint32_t> values, std::vector<uint32_t> starts);

  size_t size() const noexcept { return starts_.size() - 1; }
  size_t attribute_count() const noexcept { return by_code_.size(); }

  PointRange points(size_t cell) const noexcept { return {starts_[cell], starts_[cell + 1]}; }
  std::span<const uint32_t> values(size_t cell) const noexcept {
    return std::span(values_).subspan(cell * attribute_count(), attribute_count());
  }
  uint32_t cell_of(uint32_t point) const noexcept;

  // The cell of each point.
  std::vector<uint32_t> point_cells() const;

  // The attributes by falling number of different codes.
  std::vector<uint64_t> split_order() const;

  // The cells that pass, ascending. Fails with `FennoxError` for an attribute that does not exist.
  std::vector<uint32_t> route(const AttrFilter& filter) const;

  size_t memory_size() const noexcept;

 private:
  using CodeAndCell = std::pair<uint32_t, uint32_t>;

  std::vector<uint32_t> cells_of(const FilterTerm& term) const;

  std::vector<uint32_t> values_;
  std::vector<uint32_t> starts_ = {0};
  std::vector<std::vector<CodeAndCell>> by_code_;  // for each attribute, ascending
};

}  // namespace vorlane
