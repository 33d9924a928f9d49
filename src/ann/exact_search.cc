#include "ann/exact_search.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <numeric>

#include "base/eager.h"
#include "base/worker_pool.h"

namespace vorlane {
namespace {

constexpr size_t kPointsAtOnce = unless_eager(256, 8);

// Fewer values are not worth waking another thread for.
constexpr size_t kValuesPerThread = unless_eager(1 << 20, 16);

// The points of some cells, in ranges of at most kPointsAtOnce.
std::vector<PointRange> cut_into_blocks(const Cells& all, std::span<const uint32_t> cells) {
  std::vector<PointRange> blocks;
  for (const uint32_t cell : cells) {
    for (PointRange rest = all.points(cell); rest.size() != 0;) {
      if (blocks.empty() || blocks.back().end != rest.begin || blocks.back().size() == kPointsAtOnce)
        blocks.push_back({rest.begin, rest.begin});
      rest.begin += std::min<uint32_t>(rest.size(), kPointsAtOnce - blocks.back().size());
      blocks.back().end = rest.begin;
    }
  }
  return blocks;
}

}  // namespace

VectorQuery::VectorQuery(const Points& points, std::span<const float> vector, std::span<const int64_t> hidden,
                         const CancelFlag* cancel)
    : points_(points),
      vector_(vector),
      norm_(points.params.metric == Metric::Cosine ? std::sqrt(dot_product(vector, vector)) : 0),
      hidden_(hidden),
      cancel_(cancel) {}

bool VectorQuery::shows(uint32_t point) const noexcept {
  return !points_.is_wiped(point) &&
         (hidden_.empty() || !std::ranges::binary_search(hidden_, points_.ids[point]));
}

void VectorQuery::rank(std::span<const uint32_t> candidates, Nearest& nearest) const {
  std::array<float, kPointsAtOnce> distances;
  for (size_t first = 0; first < candidates.size(); first += kPointsAtOnce) {
    poll_cancel(cancel_);
    const auto block = candidates.subspan(first, std::min(kPointsAtOnce, candidates.size() - first));
    measure(block, distances.data());
    for (size_t i = 0; i < block.size(); ++i) offer(Scored(distances[i], block[i]), nearest);
  }
}

std::vector<Scored> VectorQuery::nearest_of(std::span<const Scored> candidates, size_t k) const {
  Nearest nearest(k);
  rank(points_of(candidates), nearest);
  return std::move(nearest).take();
}

void VectorQuery::measure(std::span<const uint32_t> candidates, float* distances) const noexcept {
  const RowList<float> rows{points_.vectors.data(), candidates};
  if (points_.params.metric == Metric::L2) return l2_squared(vector_, rows, distances);
  if (points_.params.metric == Metric::Inner) return inner_product_distances(vector_, rows, distances);
  std::array<double, kPointsAtOnce> dots;
  dot_products(vector_, rows, dots.data());
  for (size_t i = 0; i < candidates.size(); ++i)
    distances[i] = cosine_distance_of(dots[i], points_.norms[candidates[i]] * norm_);
}

std::vector<Scored> exact_search(const VectorQuery& query, std::span<const uint32_t> cells, size_t k) {
  const std::vector<PointRange> blocks = cut_into_blocks(query.points().cells, cells);
  size_t values = 0;
  for (const PointRange block : blocks) values += block.size() * query.vector().size();

  std::vector<std::vector<Scored>> shares(std::clamp<size_t>(values / kValuesPerThread, 1, worker_count()));
  std::atomic<size_t> next = 0;
  parallel_for(shares.size(), [&](size_t share) {
    Nearest nearest(k);
    std::array<uint32_t, kPointsAtOnce> numbers;
    for (size_t i = next++; i < blocks.size(); i = next++) {
      std::iota(numbers.begin(), numbers.begin() + blocks[i].size(), blocks[i].begin);
      query.rank(std::span(numbers).first(blocks[i].size()), nearest);
    }
    shares[share] = std::move(nearest).take();
  });
  if (shares.size() == 1) return std::move(shares.front());

  Nearest nearest(k);
  for (const auto& share : shares)
    for (const Scored point : share) nearest.offer(point);
  return std::move(nearest).take();
}

}  // namespace vorlane
