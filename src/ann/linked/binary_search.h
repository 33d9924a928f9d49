#pragma once

#include <cstddef>
#include <vector>

#include "ann/linked/linked.h"

namespace vorlane {

BinaryCodes build_binary_codes(const Points& points);

// The candidates of a search: of the `pool` points whose binary codes differ least from the query's, those
// that are nearest by their codes of 8 bits.
std::vector<Scored> scan_binary_codes(const VectorQuery& query, const SearchGraph& graph,
                                      const SearchRoute& route, size_t pool);

}  // namespace vorlane
