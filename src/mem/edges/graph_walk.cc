#include "mem/edges/graph_walk.h"

#include <algorithm>
#include <iterator>

#include "base/clock.h"
#include "mem/atoms/live_atoms.h"
#include "mem/error.h"
#include "mem/region/region_view.h"
#include "mem/tables/stored_row.h"

namespace vorlane {

GraphWalk::GraphWalk(const RegionView& view, std::span<const int64_t> seeds, std::span<const EdgeKind> kinds,
                     uint64_t atom_limit)
    : view_(view),
      kinds_(kinds.begin(), kinds.end()),
      visited_(seeds.begin(), seeds.end()),
      atoms_left_(atom_limit) {}

std::optional<std::vector<int64_t>> GraphWalk::next_level(std::span<const int64_t> frontier) {
  const int64_t now = wall_clock_micros();
  std::vector<Row> level;
  for (const int64_t atom_id : live_atoms_among(view_, frontier, now)) {
    view_.check_cancelled();
    std::vector<Row> accepted = unexpired_atom_rows(view_, unvisited_neighbours(atom_id), now);
    if (accepted.size() > atoms_left_) return std::nullopt;
    atoms_left_ -= accepted.size();
    std::ranges::move(accepted, std::back_inserter(level));
  }
  return live_ids_from_rows(view_, level);
}

// They count as visited from now on.
std::vector<int64_t> GraphWalk::unvisited_neighbours(int64_t atom_id) {
  const Value parameters[] = {Value::integer(atom_id), Value::integer(static_cast<int64_t>(edges_left_) + 1)};
  const std::vector<Row> edges = view_.connection().query_rows(
      "SELECT dst_id, kind FROM memory_edges WHERE src_id = $1 LIMIT $2", parameters);
  if (edges.size() > edges_left_)
    throw MemError(MemError::WorkLimitExceeded, "graph edge inspection", kGraphWorkLimit);
  edges_left_ -= edges.size();

  std::vector<int64_t> neighbours;
  for (const Row& edge : edges) {
    const int64_t dst = expect_integer_value(edge[0]);
    if (follows(edge[1]) && visited_.insert(dst).second) neighbours.push_back(dst);
  }
  return neighbours;
}

bool GraphWalk::follows(const Value& kind) const {
  return kinds_.empty() || std::ranges::any_of(kinds_, [&](EdgeKind followed) {
           return kind.tag() == ValueTag::Text && kind.as_text() == edge_kind_name(followed);
         });
}

}  // namespace vorlane
