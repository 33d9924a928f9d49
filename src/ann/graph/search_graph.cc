#include "ann/graph/search_graph.h"

namespace vorlane {

void SearchGraph::measure(const Points& points, std::span<const float> vector,
                          std::span<const uint32_t> others, float* distances) const noexcept {
  codes.measure(vector, others, distances);
  if (!points.has_zeros) return;
  for (size_t i = 0; i < others.size(); ++i)
    if (points.norms[others[i]] == 0) distances[i] = 2;
}

std::vector<Scored> SearchGraph::score(const Points& points, std::span<const float> vector,
                                       std::span<const uint32_t> others) const {
  std::vector<float> distances(others.size());
  measure(points, vector, others, distances.data());
  std::vector<Scored> scored;
  for (size_t i = 0; i < others.size(); ++i) scored.emplace_back(distances[i], others[i]);
  return scored;
}

}  // namespace vorlane
