#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "ann/graph/centroid.h"
#include "ann/graph/prune.h"
#include "ann/graph/search_graph.h"
#include "ann/points.h"
#include "ann/random.h"

namespace vorlane {

// Makes a graph in each cell that is walked through, by the method of Vamana: every point begins with random
// neighbours, and in two passes looks for better ones by walking through the graph as it stands. The points
// of a batch do that side by side, so the result depends on the batches, which are fixed, and not on the
// threads. Copies have no part in it.
//
// The owner calls `seed` for all points, `insert` for all batches and `emit` for all points, each in order.
class LocalGraphs {
 public:
  // The copies in `result` must be known before `seed`, its codes before `insert`.
  LocalGraphs(const Points& points, SearchGraph& result);

  size_t batch_count() const noexcept { return kPasses * batches_in_pass_; }

  void seed(PointRange range);
  void insert(size_t batch);
  void emit(PointRange range);

 private:
  static constexpr size_t kPasses = 2;

  struct ListSize {
    uint32_t all = 0;
    uint32_t settled = 0;  // the first ones, which were chosen together
  };

  struct Edge {
    uint32_t from;
    Scored to;
  };

  std::span<const uint32_t> neighbours(uint32_t point) const noexcept {
    return {&targets_[point * degree_], sizes_[point].all};
  }
  const Copies& copies() const noexcept { return result_.copies; }
  bool is_complete() const noexcept { return nodes_.size() <= points_.params.m_local + 1; }

  void begin_seeding(PointRange cell);
  void draw_neighbours(uint32_t point);
  void finish_seeding(uint32_t cell);
  std::vector<uint32_t> points_of_batch(size_t batch) const;
  std::vector<Pruner::Candidate> choose_neighbours(uint32_t point, float alpha) const;
  void add_edges(std::span<const Edge> edges, float alpha);
  void load(uint32_t point, std::vector<Pruner::Candidate>& list) const;
  void store(uint32_t point, std::span<const Pruner::Candidate> list, size_t settled) noexcept;
  void append_chain(uint32_t point, std::vector<uint32_t>& row) const;

  const Points& points_;
  SearchGraph& result_;
  const size_t degree_;  // the most neighbours of a point
  const size_t batches_in_pass_;

  // Of the cell that is being seeded.
  std::vector<uint32_t> nodes_;  // all but copies; none where no walk goes
  SeededRandom random_;
  Centroid centroid_;

  std::vector<uint32_t> large_cells_;  // where not every point can have all others for neighbours
  std::array<std::vector<uint32_t>, kPasses>
      orders_;  // the range of such a cell has its points as they are inserted

  // `degree_` places for each point.
  std::vector<uint32_t> targets_;
  SecretVector<float> distances_;
  std::vector<ListSize> sizes_;
};

}  // namespace vorlane
