#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "ann/exact_search.h"
#include "ann/points.h"
#include "base/secret.h"

namespace vorlane {

// The mean of some points, which come one by one.
class Centroid {
 public:
  explicit Centroid(const Points& points) : points_(&points), sums_(points.dim) {}

  void add(uint32_t point) noexcept {
    const float* value = points_->vector(point).data();
    for (double& sum : sums_) sum += *value++;
    ++count_;
  }

  // The point of these cells that is nearest to it.
  uint32_t find_medoid(std::span<const uint32_t> cells) const {
    SecretVector<float> mean;
    mean.reserve(sums_.size());
    for (const double sum : sums_) mean.push_back(static_cast<float>(sum * (1.0 / count_)));
    const auto nearest = exact_search(VectorQuery(*points_, mean, {}, nullptr), cells, 1);
    return nearest.empty() ? points_->cells.points(cells.front()).begin
                           : nearest.front().point();  // all wiped
  }

 private:
  const Points* points_;
  SecretVector<double> sums_;
  uint32_t count_ = 0;
};

}  // namespace vorlane
