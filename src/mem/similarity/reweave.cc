#include "mem/similarity/reweave.h"

#include <algorithm>

#include "base/clock.h"
#include "json/read.h"
#include "mem/atoms/live_atoms.h"
#include "mem/error.h"
#include "mem/recall/candidates.h"
#include "mem/recall/fusion.h"
#include "mem/region/region_read.h"
#include "mem/region/region_write.h"
#include "mem/similarity/similar_edges.h"
#include "mem/tables/similarity_rows.h"
#include "mem/tables/stored_row.h"

namespace vorlane {
namespace {

std::vector<std::string> decode_kinds(const Value& value) {
  const auto refusal = [](std::string_view why) {
    return invalid("stored similarity kind filter is invalid: {}", why);
  };
  const auto is_string = [](const JsonValue& kind) { return kind.kind() == JsonValue::String; };
  const auto list = read_json(expect_text_value(value).view());
  if (!list) throw refusal(list.failure().message());
  if (list->kind() != JsonValue::Array || !std::ranges::all_of(list->array(), is_string))
    throw refusal("expected an array of strings");
  std::vector<std::string> kinds;
  for (const JsonValue& kind : list->array()) kinds.push_back(kind.string().str());
  return kinds;
}

SimilarityPolicy decode_policy(const Row& row) {
  const int64_t neighbors = expect_integer_value(row[1]);
  if (neighbors < 0) throw invalid("stored similarity neighbor count is out of range");
  return {expect_integer_value(row[0]), static_cast<uint64_t>(neighbors), decode_stored_f32(row[2]),
          decode_kinds(row[3])};
}

// One page, in the order of their sources.
std::vector<SimilarityPolicy> policies_after(DatabaseCore& database, const Region& region, int64_t src_id) {
  const Value parameters[] = {Value::integer(region.id), Value::integer(src_id)};
  const std::vector<Row> page =
      Connection(database.shared_from_this())
          .query_rows(
              "SELECT src_id, neighbors, max_distance, CAST(kinds AS TEXT) "
              "FROM memory_similarity_policies WHERE region_id = $1 AND src_id > $2 "
              "ORDER BY src_id LIMIT 256",
              parameters);
  std::vector<SimilarityPolicy> policies;
  for (const Row& row : page) policies.push_back(decode_policy(row));
  return policies;
}

enum class SourceState : uint8_t { Gone, WithoutKey, Live };

struct Neighbours {
  SourceState source;
  std::vector<EdgeRecord> edges = {};
};

Neighbours find_neighbours(const RegionRead& read, const SimilarityPolicy& policy) {
  const int64_t now = wall_clock_micros();
  const std::vector<Row> rows = unexpired_atom_rows(read, {&policy.src_id, 1}, now);
  if (rows.empty()) return {SourceState::Gone};
  if (live_ids_from_rows(read, rows).empty()) return {SourceState::WithoutKey};
  const RecallQuery query = neighbor_query(policy, read_atom_vector_stats(read, policy.src_id).vector);
  const std::vector<AtomHit> hits = fuse_and_order(
      similarity_candidates(read, query, *query.embedding).nearest, query.weights, now, query.k);
  return {SourceState::Live, select_similar_neighbors(hits, policy)};
}

EdgeRewriteCounts remove_policy(Connection& connection, int64_t src_id) {
  const uint64_t owned = similarity_pairs_from(connection, src_id).size();
  delete_similarity_policies(connection, {&src_id, 1});
  return {.cleared = owned};
}

EdgeRewriteCounts apply_policy(DatabaseCore& database, const Region& region, const SimilarityPolicy& policy) {
  const auto search = [&](const RegionRead& read) { return find_neighbours(read, policy); };
  const Neighbours found = read_region(database, region, search, AcceptedMark::Repair);
  if (found.source == SourceState::WithoutKey) return {};  // it may come back, with the edges that it has
  const auto store = [&](RegionWrite& write) {
    return found.source == SourceState::Live ? rewrite_similar_edges(write, policy.src_id, found.edges)
                                             : remove_policy(write.connection(), policy.src_id);
  };
  return write_region(database, region, store, AcceptedMark::Repair);
}

}  // namespace

ReweaveCounts reweave_similarity(DatabaseCore& database, const Region& region) {
  ReweaveCounts totals;
  for (std::vector<SimilarityPolicy> page = policies_after(database, region, INT64_MIN); !page.empty();
       page = policies_after(database, region, page.back().src_id))
    for (const SimilarityPolicy& policy : page) {
      const EdgeRewriteCounts counts = apply_policy(database, region, policy);
      totals.rewoven += counts.written;
      totals.cleared += counts.cleared;
    }
  return totals;
}

}  // namespace vorlane
