#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "mem/search/candidate.h"
#include "mem/search/recall_query.h"

namespace vorlane {

class OpenedRegion;
class RegionRead;

struct Candidates {
  std::shared_ptr<const OpenedRegion> region;  // which has their texts
  std::vector<RecallCandidate> nearest;
};

// Both give the live atoms nearest to the vector that have one of the query's kinds, pass its payload filter
// and, unless it wants those too, are not superseded. They come by distance, those without one last, then by
// id, and are charged to the budget of what is decoded. The vector must fit the region, and the filter must
// have the form of what it stores. The caller lets go of them before the read ends.

// What a recall of `k` hits ranks: 4 k atoms, at least 4,096. Expiry is judged at `now`.
Candidates recall_candidates(const RegionRead& read, const RecallQuery& query, std::span<const float> vector,
                             int64_t now);

// `k` atoms. Where many ask for so few of a large region, it gets a graph that leads them.
Candidates similarity_candidates(const RegionRead& read, const RecallQuery& query,
                                 std::span<const float> vector);

}  // namespace vorlane
