#pragma once

#include <cstdint>
#include <vector>

#include "ann/graph/search_graph.h"
#include "ann/points.h"

namespace vorlane {

// For each point, near ones in the cells nearest to its own, which together show as many combinations of
// attribute codes as can be. There are two cells at least, and `local` has their graphs. Fails with
// `FennoxError` when the attributes have too many combinations.
std::vector<std::vector<uint32_t>> choose_cross_cell_edges(const Points& points, const SearchGraph& local);

}  // namespace vorlane
