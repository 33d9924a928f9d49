#pragma once

#include <vector>

#include "ann/linked/linked.h"

namespace vorlane {

// The candidates of a search, from one walk through linked cells. It crosses some points that fail the
// filter, where many that pass lie behind them.
std::vector<Scored> walk_filtered(const VectorQuery& query, const SearchGraph& graph,
                                  const SearchRoute& route);

}  // namespace vorlane
