#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>

#include "ann/index.h"

namespace vorlane {

class GraphBuild;

// An index that gets its graph when that pays. Among 100,000 vectors an exact search takes milliseconds, one
// through the graph a tenth of that, but to build it takes many seconds. So the first hundred searches that
// would have used it only count, and those that follow build it a step at a time, each for as long as its
// caller grants.
//
// Any thread may search and note it, and never waits for the steps of another.
class GraphOnDemand {
 public:
  static constexpr uint64_t kSearchesBeforeGraph = 100;

  explicit GraphOnDemand(std::shared_ptr<AnnIndex> index) noexcept;
  ~GraphOnDemand();

  // As it is now, with the graph or without.
  std::shared_ptr<const AnnIndex> index() const;

  // For each search of this kind in an index that had no graph.
  void note_search(const AnnSearch& search, std::chrono::steady_clock::time_point build_until);

  // Builds what is missing of the graph.
  std::shared_ptr<const AnnIndex> complete(const CancelFlag* cancel);

  // See `AnnIndex`: nobody else may be using it. The count begins anew.
  void wipe(std::span<const int64_t> rows);

 private:
  bool build_step();

  mutable std::mutex index_mutex_;
  std::shared_ptr<AnnIndex> index_;  // is replaced by the same with a graph

  std::atomic<uint64_t> searches_ = 0;  // that missed the graph
  std::timed_mutex build_mutex_;
  std::unique_ptr<GraphBuild> build_;  // null before and after
};

}  // namespace vorlane
