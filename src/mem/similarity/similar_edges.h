#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "mem/atoms/atom_hit.h"
#include "mem/edges/edge.h"
#include "mem/search/recall_query.h"

namespace vorlane {

class RegionView;
class RegionWrite;

// Asks that an atom be linked to its nearest neighbours. It owns the `similar_to` edges that were made for
// it, and never touches one that a caller has linked.
struct SimilarityPolicy {
  int64_t src_id;
  uint64_t neighbors;  // at most
  float max_distance;
  std::vector<std::string> kinds = {};  // of the neighbours; empty: all
};

struct AtomVectorStats {
  Embedding vector;
  int64_t access_count;
  int64_t created_at;
};

// Throws `AtomNotLive`.
AtomVectorStats read_atom_vector_stats(const RegionView& view, int64_t atom_id);

// What finds the neighbours of a source with this vector, the nearest first, and the edges to those of its
// hits that the policy wants.
RecallQuery neighbor_query(const SimilarityPolicy& policy, Embedding vector);
std::vector<EdgeRecord> select_similar_neighbors(std::span<const AtomHit> hits,
                                                 const SimilarityPolicy& policy);

struct EdgeRewriteCounts {
  uint64_t written = 0;
  uint64_t cleared = 0;  // atoms that were neighbours and no longer are
};

// Puts these edges in place of those that the source's policy owns. Throws `AtomNotLive` for an atom that has
// gone since the search.
EdgeRewriteCounts rewrite_similar_edges(RegionWrite& write, int64_t src_id,
                                        std::span<const EdgeRecord> edges);

}  // namespace vorlane
