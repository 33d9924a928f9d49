#include "mem/recall/expand.h"

#include <utility>

#include "mem/atoms/stored_atom.h"
#include "mem/edges/graph_walk.h"
#include "mem/error.h"
#include "mem/region/region_view.h"
#include "sql/json/contains.h"

namespace vorlane {
namespace {

MemError too_many_atoms(uint64_t limit) {
  return MemError(MemError::WorkLimitExceeded, "graph expansion", limit);
}

bool is_wanted(StoredAtom& atom, const RecallQuery& query, const CancelFlag* cancel) {
  return query.wants_kind(atom.facts().kind) &&
         (!query.payload_filter || json_contains_tree(atom.payload(), *query.payload_filter, cancel));
}

}  // namespace

std::vector<AtomHit> graph_expand(const RegionView& view, const RecallQuery& query,
                                  std::span<const int64_t> seeds, int64_t now) {
  const GraphExpand& expand = *query.graph_expand;
  if (seeds.empty() || expand.depth == 0) return {};
  if (expand.max_nodes > kGraphWorkLimit) throw too_many_atoms(kGraphWorkLimit);

  GraphWalk walk(view, seeds, expand.edge_kinds, expand.max_nodes);
  std::vector<int64_t> frontier(seeds.begin(), seeds.end());
  std::vector<AtomHit> hits;
  for (uint64_t depth = 1; depth <= expand.depth && !frontier.empty(); ++depth) {
    std::optional<std::vector<int64_t>> level = walk.next_level(frontier);
    if (!level) throw too_many_atoms(expand.max_nodes);
    frontier = *std::move(level);
    for (StoredAtom& atom : read_atoms(view, frontier, AtomDetail::Content, now)) {
      view.check_cancelled();
      if (is_wanted(atom, query, view.cancel())) hits.emplace_back(atom.hit()).graph_depth = depth;
    }
  }
  return hits;
}

}  // namespace vorlane
