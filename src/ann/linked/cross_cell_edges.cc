#include "ann/linked/cross_cell_edges.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "ann/error.h"
#include "ann/graph/prune.h"
#include "ann/graph/walk.h"
#include "ann/random.h"
#include "base/scratch.h"
#include "base/worker_pool.h"

namespace vorlane {
namespace {

constexpr size_t kMostSubsets = 4096;

// All sets of so many attributes.
std::vector<std::vector<uint32_t>> covering_subsets(size_t attribute_count, uint64_t strength) {
  const size_t size = std::min(strength, attribute_count);
  std::vector<uint32_t> subset(size);
  std::iota(subset.begin(), subset.end(), 0);
  std::vector<std::vector<uint32_t>> subsets;
  while (subsets.size() < kMostSubsets) {
    subsets.push_back(subset);
    size_t movable = size;  // those behind stand as far to the right as they can
    while (movable != 0 && subset[movable - 1] == attribute_count - size + movable - 1) --movable;
    if (movable == 0) return subsets;
    std::iota(subset.begin() + static_cast<ptrdiff_t>(movable - 1), subset.end(), subset[movable - 1] + 1);
  }
  throw FennoxError(
      FennoxError::InvalidInput,
      "covering strength t={} over {} attributes requires more than {} subsets; lower t or reduce "
      "the attribute schema",
      size, attribute_count, kMostSubsets);
}

float code_distance(const Sq8Codes& sq8, uint32_t a, uint32_t b) noexcept {
  double sum = 0;
  for (size_t i = 0; i < sq8.dim; ++i) {
    const double difference =
        double{sq8.scales[i]} * (sq8.codes[a * sq8.dim + i] - sq8.codes[b * sq8.dim + i]);
    sum += difference * difference;
  }
  return static_cast<float>(sum);
}

class CrossCellEdges {
 public:
  CrossCellEdges(const Points& points, const SearchGraph& local)
      : points_(points),
        params_(points.params),
        local_(local),
        subsets_(covering_subsets(points.cells.attribute_count(), params_.covering_strength)),
        most_candidates_(std::min(points.size(), params_.beam_width)),
        target_count_(
            std::min({std::max<size_t>(params_.m_greedy, 4), points.cells.size() - 1, most_candidates_})),
        quota_((most_candidates_ + target_count_ - 1) / target_count_),
        walk_width_(std::min(most_candidates_, std::max(quota_, params_.m_local))),
        targets_(points.cells.size()) {
    parallel_for(targets_.size(), [&](size_t cell) { targets_[cell] = find_nearest_cells(cell); });
  }

  std::vector<uint32_t> choose(uint32_t point) const {
    std::vector<uint32_t> gathered;
    for (const uint32_t cell : targets_[points_.cells.cell_of(point)])
      for (const Scored scored : find_nearest_in(cell, point)) gathered.push_back(scored.point());
    std::vector<float> distances(gathered.size());
    measure_between(points_, point, gathered, distances.data());

    std::vector<Candidate> candidates;
    for (size_t i = 0; i < gathered.size(); ++i)
      candidates.push_back(
          {gathered[i], distances[i], points_.cells.values(points_.cells.cell_of(gathered[i]))});
    std::ranges::stable_sort(candidates, {}, &Candidate::distance);
    candidates.resize(std::min(candidates.size(), most_candidates_));
    return select_covering(std::move(candidates));
  }

 private:
  struct Candidate {
    uint32_t point;
    float distance;
    std::span<const uint32_t> codes;
    std::vector<uint32_t> new_subsets;  // in which no chosen point has the same codes
  };

  // Among many cells, only one of each stratum is looked at.
  std::vector<uint32_t> find_nearest_cells(uint64_t cell) const {
    constexpr uint64_t kStrata = 0x43524F5353545241;
    const uint64_t others = points_.cells.size() - 1;
    const uint64_t strata = others < params_.cross_cell_exact_ranking_limit
                                ? others
                                : std::min(std::max(most_candidates_, 4 * target_count_), others);
    Nearest nearest(target_count_);
    for (uint64_t stratum = 0; stratum < strata; ++stratum) {
      const uint64_t begin = stratum * others / strata, end = (stratum + 1) * others / strata;
      uint64_t other = begin + split_mix((stratum ^ cell << 32 ^ kStrata) + params_.seed) % (end - begin);
      if (other >= cell) ++other;
      nearest.offer(Scored(code_distance(local_.codes, local_.medoids[cell], local_.medoids[other]),
                           static_cast<uint32_t>(other)));
    }
    return points_of(std::move(nearest).take());
  }

  std::vector<Scored> find_nearest_in(uint32_t cell, uint32_t point) const {
    const PointRange range = points_.cells.points(cell);
    Nearest nearest(quota_);
    if (range.size() <= 2 * walk_width_) {
      for (uint32_t other = range.begin; other < range.end; ++other)
        nearest.offer(Scored(code_distance(local_.codes, point, other), other));
      return std::move(nearest).take();
    }
    Scratch<Walk> walk;
    walk->run(
        {range, local_.medoids[cell], walk_width_}, [&](uint32_t from) { return local_.row(from); },
        [&](auto others, float* distances) {
          for (const uint32_t other : others) *distances++ = code_distance(local_.codes, point, other);
        });
    for (const Scored scored : walk->list()) nearest.offer(scored);
    return std::move(nearest).take();
  }

  float score(const Candidate& candidate) const noexcept {
    const auto gain = static_cast<float>(candidate.new_subsets.size());
    if (params_.alpha == 0 || candidate.distance == 0) return gain;
    return (gain + 0.001F) / std::pow(candidate.distance, params_.alpha);
  }

  // The candidates come by distance, and the nearer one wins a tie.
  std::vector<uint32_t> select_covering(std::vector<Candidate> candidates) const {
    for (Candidate& candidate : candidates) {
      candidate.new_subsets.resize(subsets_.size());
      std::iota(candidate.new_subsets.begin(), candidate.new_subsets.end(), 0);
    }
    std::vector<uint32_t> chosen;
    while (chosen.size() < params_.m_greedy && !candidates.empty()) {
      const auto best = std::ranges::max_element(candidates, {}, [&](const auto& one) { return score(one); });
      const std::span<const uint32_t> codes = best->codes;
      chosen.push_back(best->point);
      candidates.erase(best);
      for (Candidate& other : candidates) {
        std::erase_if(other.new_subsets, [&](uint32_t subset) {
          return std::ranges::all_of(subsets_[subset],
                                     [&](uint32_t i) { return other.codes[i] == codes[i]; });
        });
      }
    }
    return chosen;
  }

  const Points& points_;
  const FennoxParams& params_;
  const SearchGraph& local_;
  const std::vector<std::vector<uint32_t>> subsets_;
  const size_t most_candidates_;  // of a point,
  const size_t target_count_;     // from so many cells,
  const size_t quota_;            // of which each gives so many
  const size_t walk_width_;
  std::vector<std::vector<uint32_t>> targets_;  // for each cell the nearest others
};

}  // namespace

std::vector<std::vector<uint32_t>> choose_cross_cell_edges(const Points& points, const SearchGraph& local) {
  const CrossCellEdges edges(points, local);
  std::vector<std::vector<uint32_t>> rows(points.size());
  parallel_for(rows.size(), [&](size_t point) { rows[point] = edges.choose(static_cast<uint32_t>(point)); });
  return rows;
}

}  // namespace vorlane
