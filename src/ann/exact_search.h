#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "ann/nearest.h"
#include "ann/points.h"
#include "base/cancel.h"

namespace vorlane {

// A vector whose neighbours among some points are wanted. It borrows all that it is made of.
class VectorQuery {
 public:
  // `hidden` are ids of rows, ascending.
  VectorQuery(const Points& points, std::span<const float> vector, std::span<const int64_t> hidden,
              const CancelFlag* cancel);

  const Points& points() const noexcept { return points_; }
  std::span<const float> vector() const noexcept { return vector_; }
  const CancelFlag* cancel() const noexcept { return cancel_; }

  // Not for a point that is hidden or wiped.
  bool shows(uint32_t point) const noexcept;

  // Offers a point, if it may be shown.
  void offer(Scored scored, Nearest& nearest) const {
    if (nearest.wants(scored) && shows(scored.point())) nearest.offer(scored);
  }

  // The same for these, with their exact distances.
  void rank(std::span<const uint32_t> candidates, Nearest& nearest) const;

  // The k nearest by exact distance, among candidates that were found by another.
  std::vector<Scored> nearest_of(std::span<const Scored> candidates, size_t k) const;

 private:
  void measure(std::span<const uint32_t> candidates, float* distances) const noexcept;

  const Points& points_;
  std::span<const float> vector_;
  double norm_;  // under Cosine
  std::span<const int64_t> hidden_;
  const CancelFlag* cancel_;
};

// The k >= 1 nearest points of these cells, the nearest first. Many points are shared among the cores.
std::vector<Scored> exact_search(const VectorQuery& query, std::span<const uint32_t> cells, size_t k);

}  // namespace vorlane
