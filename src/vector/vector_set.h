#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "ann/graph_on_demand.h"
#include "vector/read_vectors.h"

namespace vorlane {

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

// A fixed set of rows of an indexed column, to be searched by any thread.
class VectorSet {
 public:
  VectorSet(std::shared_ptr<AnnIndex> index, std::vector<Dictionary> dictionaries);
  VectorSet(CodedRows rows, Metric metric, const CancelFlag* cancel);  // at least one

  std::shared_ptr<const AnnIndex> index() const { return graph_->index(); }
  const std::vector<Dictionary>& dictionaries() const noexcept { return dictionaries_; }
  size_t memory_size() const noexcept { return memory_size_; }

  // The nearest first. `hidden` ascends.
  std::vector<Neighbour> search(const ColumnSearch& search, std::span<const int64_t> hidden) const;

  // How many rows satisfy the filters.
  size_t count(std::span<const ColumnFilter> filters) const;

  // Builds what is missing of the graph.
  std::shared_ptr<const AnnIndex> index_with_graph(const CancelFlag* cancel) const {
    return graph_->complete(cancel);
  }

 private:
  AttrFilter encode(std::span<const ColumnFilter> filters) const;

  const std::vector<Dictionary> dictionaries_;
  const size_t memory_size_;
  const std::unique_ptr<GraphOnDemand> graph_;
};

}  // namespace vorlane
