#include "mem/similarity/evolve.h"

#include <cmath>
#include <utility>

#include "base/clock.h"
#include "mem/engine.h"
#include "mem/error.h"
#include "mem/recall/fusion.h"
#include "mem/recall/recall.h"
#include "mem/region/region_read.h"
#include "mem/region/region_write.h"
#include "mem/similarity/similar_edges.h"

namespace vorlane {
namespace {

float importance_of(const AtomVectorStats& atom) {
  return (std::log1p(static_cast<float>(atom.access_count)) + 1) *
         recency(atom.created_at, wall_clock_micros());
}

void store_policy(RegionWrite& write, const SimilarityPolicy& policy) {
  if (!std::in_range<int64_t>(policy.neighbors)) throw invalid("similarity neighbor count is out of range");
  const Value values[] = {Value::integer(write.region().id), Value::integer(policy.src_id),
                          Value::integer(static_cast<int64_t>(policy.neighbors)),
                          Value::real(policy.max_distance)};
  write.connection().execute(
      "INSERT INTO memory_similarity_policies (region_id, src_id, neighbors, max_distance, kinds) "
      "VALUES ($1, $2, $3, $4, '[]') "
      "ON CONFLICT (src_id) DO UPDATE SET region_id = $1, neighbors = $3, max_distance = $4, kinds = '[]'",
      values);
}

void store_importance(RegionWrite& write, int64_t atom_id, float importance) {
  const Value values[] = {Value::real(importance), Value::integer(atom_id)};
  write.connection().execute(fmt::format("UPDATE {} SET score = $1 WHERE id = $2", write.region().atom_table),
                             values);
  write.note_changed({&atom_id, 1});
  write.end_sealed_segment();
}

}  // namespace

EvolveOutcome evolve(MemoryEngine& engine, std::string_view region, int64_t atom_id, uint64_t neighbors,
                     float max_distance) {
  if (!std::isfinite(max_distance) || max_distance < 0)
    throw invalid("similarity distance ceiling must be finite and non-negative");
  return with_mem_errors([&] {
    DatabaseCore& database = engine.database();
    const RegionHandle handle = resolve_region(engine, region);
    const RegionInUseGuard pinned = pin_region(database, *handle);

    const SimilarityPolicy policy{atom_id, neighbors, max_distance};
    const AtomVectorStats source = read_region(
        database, *handle, [&](const RegionView& view) { return read_atom_vector_stats(view, atom_id); });
    const std::vector<EdgeRecord> edges = select_similar_neighbors(
        recall_core(database, *handle, neighbor_query(policy, source.vector)), policy);
    const float importance = importance_of(source);

    return write_region(database, *handle, [&](RegionWrite& write) {
      const EdgeRewriteCounts counts = rewrite_similar_edges(write, atom_id, edges);
      store_policy(write, policy);
      store_importance(write, atom_id, importance);
      return EvolveOutcome{counts.written, importance};
    });
  });
}

}  // namespace vorlane
