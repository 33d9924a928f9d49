#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "ann/distance.h"

namespace vorlane {

// A point and how far away it is. Ordered by distance, then by point, with one comparison of integers.
class Scored {
 public:
  Scored() = default;
  Scored(float distance, uint32_t point) noexcept : bits_(uint64_t{distance_key(distance)} << 32 | point) {}

  float distance() const noexcept { return key_value(key()); }
  uint32_t key() const noexcept { return static_cast<uint32_t>(bits_ >> 32); }
  uint32_t point() const noexcept { return static_cast<uint32_t>(bits_); }

  auto operator<=>(const Scored&) const = default;

 private:
  uint64_t bits_ = UINT64_MAX;  // by default beyond every point
};

inline std::vector<uint32_t> points_of(std::span<const Scored> scored) {
  std::vector<uint32_t> points(scored.size());
  std::ranges::transform(scored, points.begin(), &Scored::point);
  return points;
}

// The k nearest of the points that it is offered, in whatever order they come.
class Nearest {
 public:
  // 1 <= k < 2^32.
  explicit Nearest(size_t k) noexcept : k_(k) {}

  // False for a point that is known not to be among them.
  bool wants(Scored point) const noexcept { return point < bound_; }

  void offer(Scored point) {
    if (!wants(point)) return;
    points_.push_back(point);
    if (points_.size() == 2 * k_) cut();
  }

  // The nearest first.
  std::vector<Scored> take() && {
    if (points_.size() > k_) cut();
    std::ranges::sort(points_);
    return std::move(points_);
  }

 private:
  void cut() {
    std::ranges::nth_element(points_, points_.begin() + static_cast<ptrdiff_t>(k_ - 1));
    points_.resize(k_);
    bound_ = points_.back();
  }

  size_t k_;
  Scored bound_;
  std::vector<Scored> points_;
};

}  // namespace vorlane
