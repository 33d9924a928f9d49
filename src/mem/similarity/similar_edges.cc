#include "mem/similarity/similar_edges.h"

#include <algorithm>
#include <utility>

#include "base/clock.h"
#include "mem/atoms/live_atoms.h"
#include "mem/atoms/stored_atom.h"
#include "mem/error.h"
#include "mem/region/region_write.h"
#include "mem/tables/similarity_rows.h"
#include "mem/tables/statements.h"

namespace vorlane {
namespace {

// False when a caller has linked the two.
bool insert_owned_edge(Connection& connection, const EdgeRecord& edge) {
  const Value values[] = {Value::integer(edge.src), Value::integer(edge.dst), Value::real(edge.weight)};
  if (change_rows(connection,
                  "INSERT INTO memory_edges (src_id, dst_id, kind, weight) VALUES ($1, $2, 'similar_to', $3) "
                  "ON CONFLICT DO NOTHING",
                  values) == 0)
    return false;
  connection.execute("INSERT INTO memory_similarity_edges (src_id, dst_id) VALUES ($1, $2)",
                     std::span(values).first(2));
  return true;
}

}  // namespace

AtomVectorStats read_atom_vector_stats(const RegionView& view, int64_t atom_id) {
  std::vector<StoredAtom> found = read_atoms(view, {&atom_id, 1}, AtomDetail::Vector, wall_clock_micros());
  if (found.empty()) throw MemError(MemError::AtomNotLive, atom_id, view.region().name);
  StoredAtom& atom = found.front();
  return {atom.vector(), atom.access_count(), atom.facts().created_at};
}

RecallQuery neighbor_query(const SimilarityPolicy& policy, Embedding vector) {
  // The source is one of the hits.
  return {.embedding = std::move(vector),
          .k = std::min(policy.neighbors, UINT64_MAX - 1) + 1,
          .kinds = policy.kinds,
          .weights = kSemanticWeights};
}

std::vector<EdgeRecord> select_similar_neighbors(std::span<const AtomHit> hits,
                                                 const SimilarityPolicy& policy) {
  std::vector<EdgeRecord> edges;
  for (const AtomHit& hit : hits) {
    if (edges.size() == policy.neighbors) break;
    if (hit.id != policy.src_id && hit.distance && *hit.distance <= policy.max_distance)
      edges.push_back({policy.src_id, hit.id, EdgeKind::SimilarTo, 1 / (std::max(*hit.distance, 0.0F) + 1)});
  }
  return edges;
}

EdgeRewriteCounts rewrite_similar_edges(RegionWrite& write, int64_t src_id,
                                        std::span<const EdgeRecord> edges) {
  std::vector<int64_t> ends = {src_id};
  for (const EdgeRecord& edge : edges) ends.push_back(edge.dst);
  std::ranges::sort(ends);
  check_atoms_live(write, ends);

  EdgeRewriteCounts counts;
  const std::vector<SimilarityPair> previous = similarity_pairs_from(write.connection(), src_id);
  for (const SimilarityPair& pair : previous)
    counts.cleared += !std::ranges::binary_search(ends, pair.dst_id);
  delete_similarity_pairs(write.connection(), previous);
  for (const EdgeRecord& edge : edges) counts.written += insert_owned_edge(write.connection(), edge);
  return counts;
}

}  // namespace vorlane
