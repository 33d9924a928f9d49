#include "ann/graph/local_graphs.h"

#include <algorithm>

#include "ann/graph/walk.h"
#include "base/huge_pages.h"
#include "base/scratch.h"
#include "base/worker_pool.h"

namespace vorlane {
namespace {

// The points of a batch do not find each other. Up to a fiftieth of a cell, that costs no recall.
constexpr size_t kFewestBatches = 50;

// Enough for all cores, and short enough for a search to build one on its way.
constexpr size_t kPointsInBatch = 128;

SeededRandom random_for_cell(const Points& points, uint64_t cell) noexcept {
  constexpr uint64_t kLocal = 0x4C4F43414C000000;
  return SeededRandom((cell ^ kLocal) + points.params.seed);
}

size_t find_degree(const Points& points) noexcept {
  uint64_t others = 1;
  for (size_t cell = 0; cell < points.cells.size(); ++cell)
    if (const size_t size = points.cells.points(cell).size(); points.params.is_walked(size, points.dim, 0))
      others = std::max<uint64_t>(others, size - 1);
  return std::min(others, points.params.m_local);
}

}  // namespace

LocalGraphs::LocalGraphs(const Points& points, SearchGraph& result)
    : points_(points),
      result_(result),
      degree_(find_degree(points)),
      batches_in_pass_(std::max(kFewestBatches, points.size() / kPointsInBatch)),
      random_(random_for_cell(points, 0)),
      centroid_(points) {
  reserve_huge_pages(targets_, points.size() * degree_);
  reserve_huge_pages(distances_, points.size() * degree_);
  sizes_.reserve(points.size());
}

void LocalGraphs::seed(PointRange range) {
  targets_.resize(range.end * degree_);
  distances_.resize(range.end * degree_);
  sizes_.resize(range.end);
  for (uint32_t point = range.begin; point < range.end; ++point) {
    const auto cell = static_cast<uint32_t>(result_.medoids.size());
    if (point == points_.cells.points(cell).begin) begin_seeding(points_.cells.points(cell));
    if (!copies().is_copy(point)) draw_neighbours(point);
    centroid_.add(point);
    if (point + 1 == points_.cells.points(cell).end) finish_seeding(cell);
  }
  parallel_for(range.size(), [&](size_t i) {
    const auto point = static_cast<uint32_t>(range.begin + i);
    measure_between(points_, point, neighbours(point), &distances_[point * degree_]);
  });
}

void LocalGraphs::begin_seeding(PointRange cell) {
  nodes_.clear();
  if (!points_.params.is_walked(cell.size(), points_.dim, 0)) return;
  for (uint32_t point = cell.begin; point < cell.end; ++point)
    if (!copies().is_copy(point)) nodes_.push_back(point);
}

void LocalGraphs::draw_neighbours(uint32_t point) {
  uint32_t* const list = &targets_[point * degree_];
  uint32_t& size = sizes_[point].all;
  if (is_complete()) {
    for (const uint32_t other : nodes_)
      if (other != point) list[size++] = other;
    return;
  }
  while (size < degree_) {
    const uint32_t other = nodes_[random_.below64(nodes_.size())];
    if (other != point && std::find(list, list + size, other) == list + size) list[size++] = other;
  }
}

void LocalGraphs::finish_seeding(uint32_t cell) {
  const PointRange range = points_.cells.points(cell);
  result_.medoids.push_back(copies().first_of(centroid_.find_medoid({&cell, 1})));
  if (!is_complete()) {
    large_cells_.push_back(cell);
    for (auto& order : orders_) {
      order.resize(range.end);
      random_.deal(std::span(order).subspan(range.begin), range.begin);
    }
  }
  random_ = random_for_cell(points_, cell + 1);
  centroid_ = Centroid(points_);
}

void LocalGraphs::insert(size_t batch) {
  const float alpha = batch < batches_in_pass_ ? 1 : points_.params.vamana_alpha;
  const std::vector<uint32_t> points = points_of_batch(batch);
  std::vector<std::vector<Pruner::Candidate>> chosen(points.size());
  parallel_for(points.size(), [&](size_t i) { chosen[i] = choose_neighbours(points[i], alpha); });

  std::vector<Edge> reverse;
  for (size_t i = 0; i < points.size(); ++i) {
    store(points[i], chosen[i], chosen[i].size());
    for (const auto& neighbour : chosen[i])
      reverse.push_back({neighbour.scored.point(), Scored(neighbour.scored.distance(), points[i])});
  }
  // Each thread has the edges of its own points, in the order of the batch.
  constexpr size_t kShares = 32;
  parallel_for(kShares, [&](size_t share) {
    std::vector<Edge> edges;
    std::ranges::copy_if(reverse, std::back_inserter(edges),
                         [&](const Edge& edge) { return edge.from % kShares == share; });
    std::ranges::stable_sort(edges, {}, &Edge::from);
    for (std::span<const Edge> rest = edges; !rest.empty();) {
      const size_t count = std::ranges::equal_range(rest, rest.front().from, {}, &Edge::from).size();
      add_edges(rest.first(count), alpha);
      rest = rest.subspan(count);
    }
  });
}

// Every cell gives the same share of its points. Small ones, which have none for most batches, take turns.
std::vector<uint32_t> LocalGraphs::points_of_batch(size_t batch) const {
  const std::vector<uint32_t>& order = orders_[batch / batches_in_pass_];
  std::vector<uint32_t> points;
  for (const uint32_t cell : large_cells_) {
    const PointRange range = points_.cells.points(cell);
    const auto start_of = [&](size_t number) {
      return order.data() + range.begin +
             (number * range.size() + cell % batches_in_pass_) / batches_in_pass_;
    };
    points.insert(points.end(), start_of(batch % batches_in_pass_), start_of(batch % batches_in_pass_ + 1));
  }
  std::erase_if(points, [&](uint32_t point) { return copies().is_copy(point); });
  return points;
}

std::vector<Pruner::Candidate> LocalGraphs::choose_neighbours(uint32_t point, float alpha) const {
  const uint32_t cell = points_.cells.cell_of(point);
  Scratch<Walk> walk;
  walk->run(
      {points_.cells.points(cell), result_.medoids[cell], points_.params.beam_width},
      [&](uint32_t from) { return neighbours(from); },
      [&](auto others, float* distances) {
        result_.measure(points_, points_.vector(point), others, distances);
      });

  const std::span<const uint32_t> seen = walk->expanded();
  std::vector<float> distances(seen.size());
  measure_between(points_, point, seen, distances.data());
  Scratch<Pruner> pruner;
  load(point, pruner->candidates);
  for (size_t i = 0; i < seen.size(); ++i)
    if (seen[i] != point) pruner->candidates.push_back({Scored(distances[i], seen[i])});
  pruner->prune(points_, {alpha, degree_});
  return pruner->candidates;
}

// All of them leave the same point.
void LocalGraphs::add_edges(std::span<const Edge> edges, float alpha) {
  const uint32_t point = edges.front().from;
  Scratch<Pruner> pruner;
  auto& list = pruner->candidates;
  load(point, list);
  for (const Edge& edge : edges)
    if (std::ranges::count(neighbours(point), edge.to.point()) == 0) list.push_back({edge.to});
  if (list.size() <= degree_) return store(point, list, sizes_[point].settled);
  pruner->prune(points_, {alpha, degree_});
  store(point, list, list.size());
}

void LocalGraphs::load(uint32_t point, std::vector<Pruner::Candidate>& list) const {
  const size_t first = point * degree_;
  list.resize(sizes_[point].all);
  for (size_t i = 0; i < list.size(); ++i)
    list[i] = {Scored(distances_[first + i], targets_[first + i]), i < sizes_[point].settled};
}

void LocalGraphs::store(uint32_t point, std::span<const Pruner::Candidate> list, size_t settled) noexcept {
  const size_t first = point * degree_;
  sizes_[point] = {static_cast<uint32_t>(list.size()), static_cast<uint32_t>(settled)};
  for (size_t i = 0; i < list.size(); ++i) {
    targets_[first + i] = list[i].scored.point();
    distances_[first + i] = list[i].scored.distance();
  }
}

void LocalGraphs::emit(PointRange range) {
  if (range.begin == 0) {
    size_t edges = 0;
    for (const ListSize size : sizes_) edges += size.all + 2;
    reserve_huge_pages(result_.graph.neighbors, edges);
    reserve_huge_pages(result_.graph.offsets, points_.size() + 1);
  }
  std::vector<uint32_t> row;
  for (uint32_t point = range.begin; point < range.end; ++point) {
    row.assign(neighbours(point).begin(), neighbours(point).end());
    append_chain(point, row);
    result_.graph.append_row(row);
  }
}

// A chain through each cell sees to it that every point can be reached, as stored indexes promise. Copies
// have one of their own, of which walks meet only the beginning.
void LocalGraphs::append_chain(uint32_t point, std::vector<uint32_t>& row) const {
  const PointRange cell = points_.cells.points(points_.cells.cell_of(point));
  const auto append_next = [&](uint32_t step, bool is_copy) {
    uint32_t next = point + step;
    while (cell.contains(next) && copies().is_copy(next) != is_copy) next += step;
    if (cell.contains(next)) row.push_back(next);
  };
  append_next(-1U, copies().is_copy(point));
  append_next(1, copies().is_copy(point));
  if (point == cell.begin) append_next(1, true);
}

}  // namespace vorlane
