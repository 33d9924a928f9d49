#include "ann/search.h"

#include <algorithm>

#include "ann/graph/search_graph.h"
#include "ann/graph/walk.h"
#include "ann/linked/linked.h"
#include "base/scratch.h"

namespace vorlane {
namespace {

// With no more points for each candidate that is asked for, looking at all is faster than a walk.
constexpr size_t kFewestPointsPerCandidate = 100;

// Likewise in one cell among many, for each point that its walk would keep.
constexpr size_t kFewestPointsPerPlace = 4;

SearchRoute::Strategy choose_strategy(const Points& points, const SearchRoute& route) noexcept {
  const FennoxParams& params = points.params;
  const float share = static_cast<float>(route.matching) / static_cast<float>(points.size());
  if (params.metric == Metric::Inner || (share < params.sigma_high && share <= params.sigma_low))
    return SearchRoute::Exact;
  const bool is_partial = route.cells.size() >= 2 && route.cells.size() < points.cells.size();
  if (route.matching <= params.scan_only_max_points ||
      (is_partial && route.matching <= params.filtered_scan_max_points))
    return SearchRoute::Scan;
  return route.matching > kFewestPointsPerCandidate * route.list_size ? SearchRoute::Walk
                                                                      : SearchRoute::Exact;
}

// Each large cell has a walk of its own; the best candidates of all walks get their exact distances.
std::vector<Scored> walk_cells(const VectorQuery& query, const SearchGraph& graph, const SearchRoute& route) {
  Scratch<Walk> walk;
  Nearest candidates(route.list_size);
  std::vector<uint32_t> small_cells;
  for (const uint32_t cell : route.cells) {
    const PointRange range = query.points().cells.points(cell);
    if (range.size() <= kFewestPointsPerPlace * route.walk_width) {
      small_cells.push_back(cell);
      continue;
    }
    poll_cancel(query.cancel());
    walk->run(
        {range, graph.medoids[cell], route.walk_width},
        [&](uint32_t point) { return graph.graph.row(point); },
        [&](auto points, float* distances) { graph.codes.measure(query.vector(), points, distances); });
    for (const Scored scored : walk->list()) query.offer(scored, candidates);
  }
  std::vector<Scored> found = std::move(candidates).take();
  if (!small_cells.empty())
    std::ranges::copy(exact_search(query, small_cells, route.k), std::back_inserter(found));
  return query.nearest_of(found, route.k);
}

// Nothing where only an exact search will do.
std::vector<Scored> search_approximately(const VectorQuery& query, const SearchGraph& graph,
                                         const SearchRoute& route) {
  if (graph.linked != nullptr)
    if (auto found = search_linked(query, graph, route)) return *std::move(found);
  return route.strategy == SearchRoute::Walk ? walk_cells(query, graph, route) : std::vector<Scored>();
}

}  // namespace

SearchRoute::SearchRoute(const Points& points, const AnnSearch& how) : cells(points.cells.route(how.filter)) {
  for (const uint32_t cell : cells) matching += points.cells.points(cell).size();
  k = std::min(how.k, matching);
  const uint64_t ef = how.ef.value_or(std::max(saturating_product(4, how.k), points.params.beam_width));
  list_size = std::clamp(ef, k, matching);
  walk_width = std::min(saturating_product(list_size, points.params.graph_expansion), points.size());
  if (k != 0) strategy = choose_strategy(points, *this);
}

std::vector<Scored> find_nearest(const VectorQuery& query, const SearchGraph* graph,
                                 const SearchRoute& route) {
  if (graph != nullptr) {
    std::vector<Scored> found = search_approximately(query, *graph, route);
    if (found.size() == route.k) return found;
  }
  return exact_search(query, route.cells, route.k);
}

}  // namespace vorlane
