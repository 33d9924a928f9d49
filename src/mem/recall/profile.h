#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "mem/atoms/atom_hit.h"
#include "mem/edges/edge.h"
#include "mem/search/recall_query.h"

namespace vorlane {

class MemoryEngine;

// What a region knows about a question, as a small graph.
struct MemoryProfile {
  std::vector<AtomHit> atoms;     // the hits of the recall
  std::vector<EdgeRecord> edges;  // between them, in the order of their keys
  bool edges_truncated = false;   // there are more than the limit
};

// The edges are a read of their own, after the recall. Their evidence is charged to the budget of the output.
MemoryProfile profile(MemoryEngine& engine, std::string_view region, const RecallQuery& query,
                      uint64_t edge_limit = 500);

}  // namespace vorlane
