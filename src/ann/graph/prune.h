#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "ann/nearest.h"
#include "ann/points.h"

namespace vorlane {

// Chooses the neighbours of a point among candidates, the nearest first, and leaves out each one that a
// chosen one is nearer to: a walk gets there through that one. Its buffers serve one choice after the other.
class Pruner {
 public:
  struct Candidate {
    Scored scored;
    bool settled = false;  // chosen before with no larger alpha, so no other such candidate stands in its way
  };

  struct Rule {
    float alpha;  // how many times nearer
    size_t most;
  };

  // Leaves the chosen ones in `candidates`, where a point may have come twice.
  void prune(const Points& points, Rule rule);

  std::vector<Candidate> candidates;

 private:
  void drop_behind(const Points& points, size_t chosen, double factor);

  std::vector<uint32_t> compared_;
  std::vector<float> distances_;
};

// The distances from one point to others, under L2 or Cosine.
void measure_between(const Points& points, uint32_t from, std::span<const uint32_t> to,
                     float* distances) noexcept;

}  // namespace vorlane
