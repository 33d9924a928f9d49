#include "sql/executor/join/extent_index.h"

#include <algorithm>
#include <bit>

#include "base/eager.h"
#include "base/sort.h"

namespace vorlane {
namespace {

// To sort a row that was found takes as much time as to test so many.
constexpr size_t kTestsPerSortedRow = unless_eager(8, 1);

}  // namespace

ExtentIndex::ExtentIndex(std::span<const uint32_t> rows, std::span<const Extent> extents,
                         const CancelFlag* cancel)
    : rows_(rows.begin(), rows.end()), first_leaf_(std::bit_ceil(rows.size() + 1)) {
  stable_sort(rows_, [&](uint32_t a, uint32_t b) { return extents[a].low < extents[b].low; }, cancel);
  lows_.reserve(rows.size());
  highs_.assign(2 * first_leaf_, -std::numeric_limits<double>::infinity());
  for (const uint32_t row : rows_) {
    highs_[first_leaf_ + lows_.size()] = extents[row].high;
    lows_.push_back(extents[row].low);
  }
  for (size_t node = first_leaf_; --node > 0;)
    highs_[node] = std::max(highs_[2 * node], highs_[2 * node + 1]);
  ascends_ = std::ranges::is_sorted(rows_);
}

bool ExtentIndex::find(const Extent& wanted, std::vector<uint32_t>& found) const {
  found.clear();
  const size_t most = ascends_ ? rows_.size() : rows_.size() / kTestsPerSortedRow;
  const size_t end = std::ranges::upper_bound(lows_, wanted.high) - lows_.begin();
  for (size_t place = 0; (place = find_next(place, wanted.low)) < end; ++place) {
    if (found.size() == most) return false;
    found.push_back(rows_[place]);
  }
  if (!ascends_) std::ranges::sort(found);
  return true;
}

// The first extent from this one on that does not end before `low`. Behind the last one is a place for none.
size_t ExtentIndex::find_next(size_t place, double low) const noexcept {
  size_t node = first_leaf_ + place;
  while (highs_[node] < low) {
    if (std::has_single_bit(++node)) return first_leaf_;  // that was the last one of its level
    while (node % 2 == 0) node /= 2;
  }
  while (node < first_leaf_) {
    node *= 2;
    if (highs_[node] < low) ++node;
  }
  return node - first_leaf_;
}

}  // namespace vorlane
