#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "ann/cells.h"
#include "ann/nearest.h"

namespace vorlane {

// Goes through one cell towards a target: it keeps a list of the nearest points that it has met, and follows
// the edges of the nearest one that it has not expanded yet, until there is none. Its buffers serve one walk
// after the other.
class Walk {
 public:
  struct Bounds {
    PointRange cell;
    uint32_t start;
    size_t width;  // of the list, at least 1
  };

  // row_of(point) gives a point's neighbours, measure(points, distances) how far points are from the target.
  template <class RowOf, class Measure>
  void run(const Bounds& bounds, RowOf row_of, Measure measure) {
    met_.assign(bounds.cell.size() / 64 + 1, 0);
    list_.clear();
    done_.clear();
    expanded_.clear();
    std::span<const uint32_t> row(&bounds.start, 1);
    for (size_t next = 0;;) {
      const std::span<const uint32_t> fresh = meet(row, bounds.cell);
      measure(fresh, distances_.data());
      for (size_t i = 0; i < fresh.size(); ++i) {
        const Scored scored(distances_[i], fresh[i]);
        if (list_.size() == bounds.width && scored.key() >= list_.back().key()) continue;
        __builtin_prefetch(row_of(fresh[i]).data());
        next = std::min(next, insert(scored, bounds.width));
      }
      while (next < list_.size() && done_[next]) ++next;
      if (next == list_.size()) return;
      done_[next] = true;
      expanded_.push_back(list_[next].point());
      row = row_of(expanded_.back());
    }
  }

  // The nearest first.
  std::span<const Scored> list() const noexcept { return list_; }

  // Those of the list, and those on the way there.
  std::span<const uint32_t> expanded() const noexcept { return expanded_; }

 private:
  // The points of the row that are met for the first time. No branch depends on that: it cannot be predicted.
  std::span<const uint32_t> meet(std::span<const uint32_t> row, PointRange cell) {
    if (fresh_.size() < row.size()) {
      fresh_.resize(row.size());
      distances_.resize(row.size());
    }
    size_t count = 0;
    for (const uint32_t point : row) {
      if (!cell.contains(point)) continue;
      const uint32_t place = point - cell.begin;
      uint64_t& word = met_[place / 64];
      fresh_[count] = point;
      count += ~word >> place % 64 & 1;
      word |= uint64_t{1} << place % 64;
    }
    return {fresh_.data(), count};
  }

  // Returns the place of the point in the list.
  size_t insert(Scored scored, size_t width) {
    if (list_.size() == width) {
      list_.pop_back();
      done_.pop_back();
    }
    size_t place = 0;
    for (size_t left = list_.size(); left != 0; left /= 2)
      place += (list_[place + left / 2] < scored) * (left - left / 2);
    list_.insert(list_.begin() + static_cast<ptrdiff_t>(place), scored);
    done_.insert(done_.begin() + static_cast<ptrdiff_t>(place), false);
    return place;
  }

  std::vector<uint64_t> met_;  // a bit for each point of the cell
  std::vector<Scored> list_;
  std::vector<uint8_t> done_;  // for each point of the list, whether it has been expanded
  std::vector<uint32_t> expanded_;
  std::vector<uint32_t> fresh_;
  std::vector<float> distances_;  // of fresh_
};

}  // namespace vorlane
