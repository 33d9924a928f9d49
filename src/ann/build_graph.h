#pragma once

#include <cstddef>
#include <deque>
#include <functional>
#include <memory>

#include "ann/index.h"
#include "base/cancel.h"

namespace vorlane {

class LocalGraphs;

// Builds the graph of an index in steps of some ten milliseconds, each on all cores. One thread at a time
// takes a step, while others may search the index. The graph is the same whoever takes them.
class GraphBuild {
 public:
  // Keeps the points of the index. Nothing is left to do where it has a graph or wants none.
  explicit GraphBuild(const AnnIndex& index);
  ~GraphBuild();
  GraphBuild(const GraphBuild&) = delete;
  GraphBuild& operator=(const GraphBuild&) = delete;

  bool is_done() const noexcept { return stages_.empty(); }

  // Until it is done. The flag stops a step before it begins; after any other failure the build is of no use.
  void step(const CancelFlag* cancel);

  // When it is done.
  std::shared_ptr<AnnIndex> result() const;

 private:
  // Work on `count` things, of which a step does `stride`.
  struct Stage {
    size_t count;
    size_t stride;
    std::function<void(size_t begin, size_t end)> work;
  };

  void plan_codes();
  void plan_local_graphs();

  const AnnIndex index_;
  std::shared_ptr<SearchGraph> graph_;  // null when none is built
  std::unique_ptr<LocalGraphs> local_graphs_;
  std::deque<Stage> stages_;
  size_t done_ = 0;  // things of the first stage
};

}  // namespace vorlane
