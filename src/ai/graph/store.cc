#include "ai/graph/store.h"

#include <array>

#include "ai/graph/error.h"
#include "base/clock.h"
#include "mem/atoms/atom_pages.h"
#include "mem/atoms/live_atoms.h"
#include "mem/edges/link.h"
#include "mem/read/fetch.h"
#include "mem/write/insert_atoms.h"

namespace vorlane {
namespace {

// No edge ends at a new atom, so only one to itself closes a cycle. The search for others would go through
// the whole plan again for each dependency of each task.
void link_new_atom(RegionWrite& write, AtomId id, const EdgeTo& edge) {
  check_atoms_live(write, std::array{id, edge.dst});
  if (edge.dst == id) throw MemError(MemError::LinkCycle, id, id);
  link_upsert_edge(write, {id, edge.dst, edge.kind});
}

}  // namespace

StoredRecord store(RegionWrite& write, const PreparedAtom& atom, std::span<const EdgeTo> edges) {
  const AtomId id = insert_atom(write, atom);
  try {
    for (const EdgeTo& edge : edges) link_new_atom(write, id, edge);
  } catch (const MemError& error) {
    if (error.kind() != MemError::AtomNotLive && error.kind() != MemError::LinkCycle) throw;
    return {id, std::current_exception()};
  }
  return {id};
}

AtomId add_record(const BeliefGraph& graph, const NewAtom& atom, std::span<const EdgeTo> edges) {
  return write_record(graph, atom, [&](RegionWrite& write, const PreparedAtom& prepared) {
    return store(write, prepared, edges);
  });
}

AtomId write_record(const BeliefGraph& graph, const NewAtom& atom, const StoreRecord& work) {
  const auto [id, refusal] = with_mem_errors([&] {
    DatabaseCore& database = graph.engine().database();
    const RegionHandle region = resolve_region(graph.engine(), graph.region());
    const RegionInUseGuard pin = pin_region(database, *region);
    const PreparedAtom prepared = prepare_atom(database, *region, atom);
    return write_region(database, *region, [&](RegionWrite& write) { return work(write, prepared); });
  });
  if (refusal) std::rethrow_exception(refusal);
  return id;
}

std::optional<AtomHit> find_record(const RegionView& view, AtomId id) {
  std::vector<StoredAtom> atoms = read_atoms(view, {&id, 1}, AtomDetail::Content, wall_clock_micros());
  if (atoms.empty()) return std::nullopt;
  return atoms.front().hit();
}

std::optional<AtomHit> find_record(const BeliefGraph& graph, AtomId id) {
  return fetch_one(graph.engine(), graph.region(), id);
}

std::optional<AtomHit> newest_record(const RegionView& view, std::string_view kind, AtomId after_id) {
  std::vector<AtomHit> atoms =
      query_atoms(view, {.kind = std::string(kind), .after_id = after_id, .limit = 1, .newest = true});
  if (atoms.empty()) return std::nullopt;
  return std::move(atoms.front());
}

bool visit_first_records(const RegionView& view, std::string_view kind, const VisitRecord& visit) {
  AtomPages pages(view, {.unexpired_at = wall_clock_micros(), .kind = kind}, AtomDetail::Content);
  uint64_t visited = 0;
  for (std::span<StoredAtom> page; !(page = pages.next()).empty();) {
    for (StoredAtom& atom : page) {
      if (visited++ == kMaxRecords) return false;
      visit(atom);
    }
  }
  return true;
}

void visit_all_records(const RegionView& view, std::string_view kind, const VisitRecord& visit) {
  if (!visit_first_records(view, kind, visit)) throw GraphError(GraphError::TooManyAtoms, kMaxRecords, kind);
}

std::vector<EdgeRecord> all_edges(const RegionView& view, IdFilter src, IdFilter dst, EdgeKind kind) {
  return query_edges(view, {.src = std::move(src), .dst = std::move(dst), .kind = kind, .limit = INT64_MAX});
}

}  // namespace vorlane
