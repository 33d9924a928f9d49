#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "ann/binary_codes.h"
#include "ann/graph/search_graph.h"
#include "ann/search.h"

namespace vorlane {

// What an index only has with other parameters than the default ones: one graph over all its cells, or binary
// codes for its scans. Such an index is not stored.
struct Linked {
  BinaryCodes binary;

  // Where the cells are linked.
  std::vector<uint32_t> point_cell;
  uint32_t global_medoid = 0;
};

// Adds what the parameters ask for to the codes and the graphs of the cells. Fails with `FennoxError`.
void add_linked(const Points& points, SearchGraph& graph);

// Nothing when the search is one like in any other index.
std::optional<std::vector<Scored>> search_linked(const VectorQuery& query, const SearchGraph& graph,
                                                 const SearchRoute& route);

}  // namespace vorlane
