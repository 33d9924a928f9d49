#include "ann/graph/prune.h"

#include <algorithm>

namespace vorlane {

void Pruner::prune(const Points& points, Rule rule) {
  std::ranges::sort(candidates, {}, &Candidate::scored);
  candidates.erase(std::ranges::unique(candidates, {}, &Candidate::scored).begin(), candidates.end());
  for (size_t chosen = 0; chosen + 1 < std::min(candidates.size(), rule.most); ++chosen)
    drop_behind(points, chosen, double{rule.alpha} * rule.alpha);
  candidates.resize(std::min(candidates.size(), rule.most));
}

void Pruner::drop_behind(const Points& points, size_t chosen, double factor) {
  const Candidate by = candidates[chosen];
  // A copy of the point itself is as near to everything as the point is, and would leave it no other edge.
  const auto is_in_question = [&](const Candidate& other) {
    return !(by.settled && other.settled) && (by.scored.distance() != 0 || other.scored.distance() == 0);
  };
  const auto rest = std::span(candidates).subspan(chosen + 1);
  compared_.clear();
  for (const Candidate& other : rest)
    if (is_in_question(other)) compared_.push_back(other.scored.point());
  if (compared_.empty()) return;
  distances_.resize(compared_.size());
  measure_between(points, by.scored.point(), compared_, distances_.data());

  const float* distance = distances_.data();
  size_t kept = chosen + 1;
  for (const Candidate other : rest)
    if (!is_in_question(other) || other.scored.distance() < factor * *distance++) candidates[kept++] = other;
  candidates.resize(kept);
}

void measure_between(const Points& points, uint32_t from, std::span<const uint32_t> to,
                     float* distances) noexcept {
  l2_squared(points.vector(from), {points.vectors.data(), to}, distances);
  if (points.params.metric != Metric::Cosine) return;
  // Between vectors of length 1 it is half of that, and so needs no doubles.
  for (size_t i = 0; i < to.size(); ++i)
    distances[i] = points.norms[from] == 0 || points.norms[to[i]] == 0 ? 1 : distances[i] / 2;
}

}  // namespace vorlane
