#include "ann/search.h"

#include <algorithm>
#include <cmath>

#include "ann/graph/search_graph.h"
#include "ann/graph/walk.h"
#include "ann/linked/linked.h"
#include "base/scratch.h"

namespace vorlane {
namespace {

bool is_walked(const Points& points, const SearchRoute& route, uint32_t cell) noexcept {
  return points.params.is_walked(points.cells.points(cell).size(), points.dim, route.list_size);
}

SearchRoute::Strategy choose_strategy(const Points& points, const SearchRoute& route) noexcept {
  const FennoxParams& params = points.params;
  const float share = static_cast<float>(route.matching) / static_cast<float>(points.size());
  if (params.metric == Metric::Inner || (share < params.sigma_high && share <= params.sigma_low))
    return SearchRoute::Exact;
  const bool is_partial = route.cells.size() >= 2 && route.cells.size() < points.cells.size();
  if (route.matching <= params.scan_only_max_points ||
      (is_partial && route.matching <= params.filtered_scan_max_points))
    return SearchRoute::Scan;
  const bool walks =
      std::ranges::any_of(route.cells, [&](uint32_t cell) { return is_walked(points, route, cell); });
  return walks ? SearchRoute::Walk : SearchRoute::Exact;
}

// Whether the codes, by which walks have chosen these candidates, told the query's neighbours apart. They do
// not in a group of points that is so dense, or so far from all others, that all of it has one code.
//
// By its code, a point that is as near as the last hit is at most that distance and the error of the query's
// own code away. Where the error is the larger part, and so near candidates fill the list, others were left
// out.
bool codes_could_tell(const VectorQuery& query, const Sq8Codes& codes, std::span<const Scored> candidates,
                      std::span<const Scored> hits) noexcept {
  const bool is_cosine = query.points().params.metric == Metric::Cosine;
  const float farthest = hits.back().distance();
  if (farthest <= (is_cosine ? 1e-6F : 0)) return true;  // nothing is nearer than copies of the query
  const double reach = std::sqrt(is_cosine ? 2 * farthest : farthest);
  const double error = std::sqrt(codes.measure_error(query.vector()));
  return error <= reach || std::sqrt(candidates.back().distance()) > error + reach;
}

// The candidates of all walks, of which each goes through one cell.
std::vector<Scored> walk_cells(const VectorQuery& query, const SearchGraph& graph, const SearchRoute& route,
                               std::span<const uint32_t> cells) {
  const Points& points = query.points();
  Scratch<Walk> walk;
  Nearest candidates(route.list_size);
  for (const uint32_t cell : cells) {
    poll_cancel(query.cancel());
    walk->run(
        {points.cells.points(cell), graph.medoids[cell], route.walk_width},
        [&](uint32_t point) { return graph.row(point); },
        [&](auto met, float* distances) { graph.measure(points, query.vector(), met, distances); });
    graph.copies.offer(query, walk->list(), route.k, candidates);
  }
  return std::move(candidates).take();
}

// Walks where that is worth it, and gives the best candidates their exact distances. Nothing when the codes
// have misled the walks.
std::vector<Scored> walk_and_scan(const VectorQuery& query, const SearchGraph& graph,
                                  const SearchRoute& route) {
  std::vector<uint32_t> cells = route.cells;
  const auto scanned = std::ranges::stable_partition(
      cells, [&](uint32_t cell) { return is_walked(query.points(), route, cell); });
  const std::vector<Scored> candidates =
      walk_cells(query, graph, route, std::span(cells.begin(), scanned.begin()));
  std::vector<Scored> found = candidates;
  if (!scanned.empty()) std::ranges::copy(exact_search(query, scanned, route.k), std::back_inserter(found));
  std::vector<Scored> hits = query.nearest_of(found, route.k);
  const bool left_some_out = candidates.size() == route.list_size && !hits.empty();
  if (left_some_out && !codes_could_tell(query, graph.codes, candidates, hits)) return {};
  return hits;
}

// Nothing where only an exact search will do.
std::vector<Scored> search_approximately(const VectorQuery& query, const SearchGraph& graph,
                                         const SearchRoute& route) {
  if (graph.linked != nullptr)
    if (auto found = search_linked(query, graph, route)) return *std::move(found);
  return route.strategy == SearchRoute::Walk ? walk_and_scan(query, graph, route) : std::vector<Scored>();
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
