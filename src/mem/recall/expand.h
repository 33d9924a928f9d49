#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "mem/atoms/atom_hit.h"
#include "mem/search/recall_query.h"

namespace vorlane {

class RegionView;

// The live atoms that the query's `graph_expand` reaches from the seeds, by depth and then by id; no seed is
// among them. One that has another kind or payload than the query wants is left out, but leads on. Passing a
// limit is `WorkLimitExceeded`.
std::vector<AtomHit> graph_expand(const RegionView& view, const RecallQuery& query,
                                  std::span<const int64_t> seeds, int64_t now);

}  // namespace vorlane
