#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "ann/index.h"
#include "base/eager.h"

namespace vorlane {

class GraphBuild;

// An index that gets its graph when that pays. Among 100,000 vectors an exact search takes milliseconds, one
// through the graph a tenth of that, but to build it takes many seconds. So the first hundred searches that
// could have gained as much only count, and those that follow go on building it for as long as they took
// themselves. Nobody waits for a graph, and who asks seldom never pays for it.
//
// Any thread may search it, and never waits for the steps of another.
class GraphOnDemand {
 public:
  static constexpr uint64_t kSearchesBeforeGraph = unless_eager(100, 2);

  explicit GraphOnDemand(std::shared_ptr<AnnIndex> index) noexcept;
  ~GraphOnDemand();

  // As it is now, with the graph or without.
  std::shared_ptr<const AnnIndex> index() const;

  // See `AnnIndex`.
  std::vector<Neighbour> search(std::span<const float> query, const AnnSearch& how);

  // Builds what is missing of the graph.
  std::shared_ptr<const AnnIndex> complete(const CancelFlag* cancel);

  // See `AnnIndex`: nobody else may be using it. The count begins anew.
  void wipe(std::span<const int64_t> rows);

 private:
  using Clock = std::chrono::steady_clock;

  void build_for(Clock::duration time, const CancelFlag* cancel);
  bool build_step();

  mutable std::mutex index_mutex_;
  std::shared_ptr<AnnIndex> index_;  // is replaced by the same with a graph

  std::atomic<uint64_t> searches_ = 0;  // that missed the graph
  std::timed_mutex build_mutex_;
  std::unique_ptr<GraphBuild> build_;  // null before and after
  Clock::duration time_to_build_{};    // that searches have granted, less what the steps took; may be below 0
};

}  // namespace vorlane
