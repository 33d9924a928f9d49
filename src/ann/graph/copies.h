#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "ann/exact_search.h"
#include "ann/points.h"

namespace vorlane {

// Which points of a cell have the same vector, but for the signs of zeros. On a walk each of them would take
// the place of a stranger, and a point has no use for edges to more than one. So the graph leads to the first
// of them alone, and who has met that one offers the copies too: a photo that was stored ten times is found
// ten times.
class Copies {
 public:
  Copies() = default;
  Copies(const Points& points, const CancelFlag* cancel);

  uint32_t first_of(uint32_t point) const noexcept { return firsts_.empty() ? point : firsts_[point]; }
  bool is_copy(uint32_t point) const noexcept { return first_of(point) != point; }

  // Offers the points that a walk has met, and of each up to `k` with the same vector: no more can be among
  // the k nearest.
  void offer(const VectorQuery& query, std::span<const Scored> met, size_t k, Nearest& candidates) const;

  size_t memory_size() const noexcept { return (firsts_.size() + next_.size()) * sizeof(uint32_t); }

 private:
  static constexpr uint32_t kNone = UINT32_MAX;

  // For each point; empty when there is no copy.
  std::vector<uint32_t> firsts_;
  std::vector<uint32_t> next_;  // ascending; kNone behind the last one
};

}  // namespace vorlane
