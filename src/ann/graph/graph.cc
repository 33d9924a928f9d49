#include "ann/graph/graph.h"

#include "ann/error.h"
#include "base/ordered_set.h"

namespace vorlane {
namespace {

void check_edge_count(size_t count) {
  if (count > UINT32_MAX)
    throw FennoxError(FennoxError::Overflow, "graph edge count exceeds the u32 CSR offset space");
}

}  // namespace

void Graph::append_row(std::vector<uint32_t>& targets) {
  make_ordered_set(targets);
  check_edge_count(neighbors.size() + targets.size());
  neighbors.insert(neighbors.end(), targets.begin(), targets.end());
  offsets.push_back(static_cast<uint32_t>(neighbors.size()));
}

void Graph::validate() const {
  require_identifiers(size(), "graph node count");
  check_edge_count(neighbors.size());
  require_format(offsets.front() == 0, "graph offsets must start at zero");
  for (size_t point = 0; point < size(); ++point)
    require_format(offsets[point] <= offsets[point + 1] && offsets[point + 1] <= neighbors.size(),
                   "graph offsets at node {} are not monotone and within neighbor storage", point);
  require_format(offsets.back() == neighbors.size(), "graph final offset must equal neighbor count {}",
                 neighbors.size());
  for (const uint32_t neighbor : neighbors)
    require_format(neighbor < size(), "graph contains out-of-range neighbor {} for {} nodes", neighbor,
                   size());
}

}  // namespace vorlane
