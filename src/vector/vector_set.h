#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "ann/index.h"
#include "vector/read_vectors.h"

namespace vorlane {

class GraphBuild;

// Holds for the rows whose value in one of the filter columns is among these, which are a Dictionary's.
struct ColumnFilter {
  size_t filter;  // its place in the index
  std::vector<std::string> values;
};

struct ColumnSearch {
  std::span<const float> query;
  std::vector<ColumnFilter> filters;  // all must hold
  uint64_t k = 0;
  const CancelFlag* cancel = nullptr;
};

// A fixed set of rows of an indexed column, to be searched by any thread. Searches are exact until they have
// built the graph: once many would have used one, each goes on building it for as long as it took itself.
// So nobody waits for a graph, and who asks seldom never pays for one.
class VectorSet {
 public:
  static constexpr uint64_t kSearchesBeforeGraph = 100;

  VectorSet(std::shared_ptr<const AnnIndex> index, std::vector<Dictionary> dictionaries);
  VectorSet(CodedRows rows, Metric metric, const CancelFlag* cancel);  // at least one
  ~VectorSet();

  std::shared_ptr<const AnnIndex> index() const;
  const std::vector<Dictionary>& dictionaries() const noexcept { return dictionaries_; }
  size_t memory_size() const noexcept { return memory_size_; }

  // The nearest first. `hidden` ascends.
  std::vector<Neighbour> search(const ColumnSearch& search, std::span<const int64_t> hidden) const;

  // Builds what is missing of the graph.
  std::shared_ptr<const AnnIndex> index_with_graph(const CancelFlag* cancel) const;

 private:
  using Clock = std::chrono::steady_clock;

  AttrFilter encode(std::span<const ColumnFilter> filters) const;
  void help_building(Clock::duration time, const CancelFlag* cancel) const;
  bool build_step() const;

  const std::vector<Dictionary> dictionaries_;
  const size_t memory_size_;

  mutable std::mutex index_mutex_;
  mutable std::shared_ptr<const AnnIndex> index_;  // is replaced once, by the same with a graph

  mutable std::atomic<uint64_t> searches_ = 0;  // that missed the graph
  mutable std::timed_mutex build_mutex_;
  mutable std::unique_ptr<GraphBuild> build_;  // null before and after
};

}  // namespace vorlane
