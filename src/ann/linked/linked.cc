#include "ann/linked/linked.h"

#include <algorithm>

#include "ann/graph/centroid.h"
#include "ann/linked/binary_search.h"
#include "ann/linked/cross_cell_edges.h"
#include "ann/linked/filtered_walk.h"
#include "ann/random.h"

namespace vorlane {
namespace {

using Rows = std::vector<std::vector<uint32_t>>;

void connect(Rows& rows, uint32_t a, uint32_t b) {
  rows[a].push_back(b);
  rows[b].push_back(a);
}

// Long edges that no filter and no distance has a say in: each point and its image under some permutations.
void add_random_overlay(Rows& rows, const FennoxParams& params) {
  constexpr uint64_t kOverlay = 0x4F5645524C415900;
  SeededRandom random(params.seed + kOverlay);
  std::vector<uint32_t> images(rows.size());
  for (uint64_t left = std::min(rows.size() - 1, params.m_random / 2); left != 0; --left) {
    random.deal(images, 0);
    for (uint32_t point = 0; point < rows.size(); ++point)
      if (images[point] != point) connect(rows, point, images[point]);
  }
}

Graph link_cells(const Points& points, const SearchGraph& local) {
  Rows rows = points.params.m_greedy != 0 ? choose_cross_cell_edges(points, local) : Rows(points.size());
  add_random_overlay(rows, points.params);
  for (size_t cell = 1; cell < local.medoids.size(); ++cell)
    connect(rows, local.medoids[cell - 1], local.medoids[cell]);

  Graph graph;
  for (uint32_t point = 0; point < points.size(); ++point) {
    std::vector<uint32_t> row = std::move(rows[point]);
    row.insert(row.end(), local.graph.row(point).begin(), local.graph.row(point).end());
    graph.append_row(row);
  }
  return graph;
}

uint32_t find_global_medoid(const Points& points) {
  Centroid centroid(points);
  for (uint32_t point = 0; point < points.size(); ++point) centroid.add(point);
  return centroid.find_medoid(points.cells.route({}));
}

}  // namespace

void add_linked(const Points& points, SearchGraph& graph) {
  auto linked = std::make_shared<Linked>();
  if (points.params.builds_binary_codes()) linked->binary = build_binary_codes(points);
  if (points.params.uses_global_graph(points.size(), points.cells.size())) {
    graph.graph = link_cells(points, graph);
    linked->point_cell = points.cells.point_cells();
    linked->global_medoid = find_global_medoid(points);
  }
  graph.linked = std::move(linked);
}

std::optional<std::vector<Scored>> search_linked(const VectorQuery& query, const SearchGraph& graph,
                                                 const SearchRoute& route) {
  if (route.strategy == SearchRoute::Walk && route.cells.size() >= 2 && !graph.linked->point_cell.empty()) {
    Nearest candidates(route.walk_width);
    graph.copies.offer(query, walk_filtered(query, graph, route), route.k, candidates);
    return query.nearest_of(std::move(candidates).take(), route.k);
  }
  const uint64_t pool = saturating_product(query.points().params.binary_oversample, route.list_size);
  if (route.strategy == SearchRoute::Scan && pool != 0 && pool < route.matching)
    return query.nearest_of(scan_binary_codes(query, graph, route, pool), route.k);
  return std::nullopt;
}

}  // namespace vorlane
