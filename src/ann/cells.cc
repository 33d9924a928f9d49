#include "ann/cells.h"

#include <algorithm>
#include <functional>
#include <numeric>

#include "base/ordered_set.h"

namespace vorlane {

Cells::Cells(size_t attribute_count, std::vector<uint32_t> values, std::vector<uint32_t> starts)
    : values_(std::move(values)), starts_(std::move(starts)), by_code_(attribute_count) {
  for (size_t attribute = 0; attribute < attribute_count; ++attribute) {
    auto& entries = by_code_[attribute];
    entries.reserve(size());
    for (uint32_t cell = 0; cell < size(); ++cell) entries.emplace_back(this->values(cell)[attribute], cell);
    std::ranges::sort(entries);
  }
}

uint32_t Cells::cell_of(uint32_t point) const noexcept {
  return static_cast<uint32_t>(std::ranges::upper_bound(starts_, point) - starts_.begin() - 1);
}

std::vector<uint32_t> Cells::point_cells() const {
  std::vector<uint32_t> cells;
  cells.reserve(starts_.back());
  for (uint32_t cell = 0; cell < size(); ++cell) cells.resize(points(cell).end, cell);
  return cells;
}

std::vector<uint64_t> Cells::split_order() const {
  std::vector<size_t> cardinalities;
  for (const auto& entries : by_code_) {
    size_t count = 0;
    for (size_t i = 0; i < entries.size(); ++i) count += i == 0 || entries[i].first != entries[i - 1].first;
    cardinalities.push_back(count);
  }
  std::vector<uint64_t> order(attribute_count());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, std::greater(),
                           [&](uint64_t attribute) { return cardinalities[attribute]; });
  return order;
}

std::vector<uint32_t> Cells::route(const AttrFilter& filter) const {
  filter.check(attribute_count());
  if (filter.terms.empty()) {
    std::vector<uint32_t> all(size());
    std::iota(all.begin(), all.end(), 0);
    return all;
  }
  std::vector<uint32_t> cells = cells_of(filter.terms.front());
  for (const FilterTerm& term : std::span(filter.terms).subspan(1))
    cells = intersection(cells, cells_of(term));
  return cells;
}

std::vector<uint32_t> Cells::cells_of(const FilterTerm& term) const {
  std::vector<uint32_t> cells;
  for (const uint32_t code : term.codes)
    for (const auto& entry :
         std::ranges::equal_range(by_code_[term.attribute], code, {}, &CodeAndCell::first))
      cells.push_back(entry.second);
  make_ordered_set(cells);
  return cells;
}

size_t Cells::memory_size() const noexcept {
  return values_.size() * (sizeof(uint32_t) + sizeof(CodeAndCell)) + starts_.size() * sizeof(uint32_t);
}

}  // namespace vorlane
