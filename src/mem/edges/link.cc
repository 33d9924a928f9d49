#include "mem/edges/link.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "mem/atoms/live_atoms.h"
#include "mem/atoms/stored_json.h"
#include "mem/edges/graph_walk.h"
#include "mem/engine.h"
#include "mem/read_limits.h"
#include "mem/region/region_write.h"
#include "mem/tables/statements.h"
#include "sql/json/convert.h"

namespace vorlane {
namespace {

void check_weight(float weight) {
  if (!std::isfinite(weight)) throw invalid("edge weight must be finite");
}

// Whether live edges of its kind lead back from the edge's end to its beginning.
bool closes_cycle(const RegionView& view, const EdgeKey& edge) {
  std::vector<int64_t> frontier{edge.dst};
  GraphWalk walk(view, frontier, {&edge.kind, 1}, kGraphWorkLimit);
  while (!frontier.empty()) {
    auto level = walk.next_level(frontier);
    if (!level) throw invalid("region cycle check exceeds the engine limit {}", kGraphWorkLimit);
    if (std::ranges::binary_search(*level, edge.src)) return true;
    frontier = *std::move(level);
  }
  return false;
}

// Nothing leads back to an atom that no edge of the kind enters, such as each new successor of a long line.
bool is_entered(const RegionView& view, const EdgeKey& edge) {
  const Value end[] = {Value::integer(edge.src), Value::text(edge_kind_name(edge.kind))};
  return !query_ids(view.connection(),
                    "SELECT src_id FROM memory_edges WHERE dst_id = $1 AND kind = $2 LIMIT 1", end)
              .empty();
}

void refuse_cycle(const RegionView& view, const EdgeKey& edge) {
  const bool acyclic_kind = edge.kind == EdgeKind::Supersedes || edge.kind == EdgeKind::DependsOn;
  if (edge.src == edge.dst || (acyclic_kind && is_entered(view, edge) && closes_cycle(view, edge)))
    throw MemError(MemError::LinkCycle, edge.src, edge.dst);
}

void disown_similarity(RegionWrite& write, const EdgeKey& edge) {
  if (edge.kind != EdgeKind::SimilarTo) return;
  const Value pair[] = {Value::integer(edge.src), Value::integer(edge.dst)};
  write.connection().execute("DELETE FROM memory_similarity_edges WHERE src_id = $1 AND dst_id = $2", pair);
}

bool unlink_atoms(RegionWrite& write, const EdgeKey& edge) {
  check_atoms_live(write, std::array{edge.src, edge.dst});
  const Value key[] = {Value::integer(edge.src), Value::integer(edge.dst),
                       Value::text(edge_kind_name(edge.kind))};
  if (change_rows(write.connection(),
                  "DELETE FROM memory_edges WHERE src_id = $1 AND dst_id = $2 AND kind = $3", key) == 0)
    return false;
  disown_similarity(write, edge);
  return true;
}

}  // namespace

void link(MemoryEngine& engine, std::string_view region, const EdgeRecord& edge) {
  with_mem_errors([&] {
    check_cancelled(engine.database());
    check_weight(edge.weight);
    write_region(engine.database(), *resolve_region(engine, region),
                 [&](RegionWrite& write) { link_atoms(write, edge); });
  });
}

bool unlink(MemoryEngine& engine, std::string_view region, const EdgeKey& edge) {
  return with_mem_errors([&] {
    return write_region(engine.database(), *resolve_region(engine, region),
                        [&](RegionWrite& write) { return unlink_atoms(write, edge); });
  });
}

void link_atoms(RegionWrite& write, const EdgeRecord& edge) {
  check_weight(edge.weight);
  check_atoms_live(write, std::array{edge.src, edge.dst});
  refuse_cycle(write, edge.key());
  link_upsert_edge(write, edge);
  disown_similarity(write, edge.key());
}

void link_upsert_edge(RegionWrite& write, const EdgeRecord& edge) {
  if (edge.evidence) check_readable({}, *edge.evidence);
  const Value row[] = {Value::integer(edge.src), Value::integer(edge.dst),
                       Value::text(edge_kind_name(edge.kind)), Value::real(edge.weight),
                       edge.evidence ? parse_jsonb_literal(view(render_evidence(*edge.evidence))) : Value()};
  write.connection().execute(
      "INSERT INTO memory_edges (src_id, dst_id, kind, weight, evidence_ref) VALUES ($1, $2, $3, $4, $5) "
      "ON CONFLICT (src_id, dst_id, kind) "
      "DO UPDATE SET weight = excluded.weight, evidence_ref = excluded.evidence_ref",
      row);
}

}  // namespace vorlane
