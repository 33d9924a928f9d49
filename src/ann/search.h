#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "ann/exact_search.h"
#include "ann/index.h"

namespace vorlane {

// Where a search has to look, and how it best does that in an index with a graph.
struct SearchRoute {
  enum Strategy : uint8_t {
    Exact,
    Scan,  // every point is looked at, though perhaps only its binary code
    Walk,
  };

  // Fails with `FennoxError` for a filter that does not fit the points.
  SearchRoute(const Points& points, const AnnSearch& how);

  std::vector<uint32_t> cells;  // that pass the filter,
  size_t matching = 0;          // and the points in them
  size_t k = 0;                 // not above that
  size_t list_size = 0;         // how many candidates get their exact distance: from k to `matching`
  size_t walk_width = 0;        // how many a walk keeps
  Strategy strategy = Exact;
};

// The nearest first, and `route.k` of them, which is not 0, unless fewer may be shown. `graph` may be null.
std::vector<Scored> find_nearest(const VectorQuery& query, const SearchGraph* graph,
                                 const SearchRoute& route);

}  // namespace vorlane
