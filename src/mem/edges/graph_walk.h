#pragma once

#include <tsl/robin_set.h>

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "mem/edges/edge.h"
#include "sql/value/value.h"

namespace vorlane {

class RegionView;

// How many edges one walk may read, and the most atoms that anybody may let it accept.
inline constexpr uint64_t kGraphWorkLimit = 100'000;

// A walk along the edges of a region in their direction, breadth first and over live atoms only. The caller
// asks for one level after the other; no atom comes twice, and no seed. It lives within the frame of its
// view.
class GraphWalk {
 public:
  // Without kinds it follows every edge. It accepts at most `atom_limit` atoms on all levels together.
  GraphWalk(const RegionView& view, std::span<const int64_t> seeds, std::span<const EdgeKind> kinds,
            uint64_t atom_limit);

  // The new atoms that are one edge away from the live ones of the frontier, in ascending order. That is the
  // seeds at first, then the last level. Nothing when they pass the limit, which each caller reports in his
  // own words; too many edges are `WorkLimitExceeded`.
  std::optional<std::vector<int64_t>> next_level(std::span<const int64_t> frontier);

 private:
  std::vector<int64_t> unvisited_neighbours(int64_t atom_id);
  bool follows(const Value& kind) const;

  const RegionView& view_;
  const std::vector<EdgeKind> kinds_;
  tsl::robin_set<int64_t> visited_;  // live or not
  uint64_t atoms_left_;
  uint64_t edges_left_ = kGraphWorkLimit;
};

}  // namespace vorlane
