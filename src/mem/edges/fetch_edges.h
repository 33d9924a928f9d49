#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "mem/edges/edge.h"

namespace vorlane {

class MemoryEngine;
class RegionView;

// Edges have no region of their own. A region shows those whose ends are both live atoms of it, in the order
// of their keys.

// The atoms that one end may be. Nothing: any. An empty list matches no edge.
using IdFilter = std::optional<std::vector<int64_t>>;

// The last edge that the caller has already.
using EdgeCursor = EdgeKey;

struct EdgeQuery {
  IdFilter src = {};
  IdFilter dst = {};
  std::optional<EdgeKind> kind = {};
  std::optional<EdgeCursor> after = {};
  uint64_t limit = 1000;  // below 2^63
};

// The evidence is charged to the budget of what is decoded.
std::vector<EdgeRecord> fetch_edges(MemoryEngine& engine, std::string_view region, const EdgeQuery& query);
std::vector<EdgeRecord> query_edges(const RegionView& view, const EdgeQuery& query);  // within a frame

// For those who hand such edges on to their caller.
void charge_evidence_as_output(std::span<const EdgeRecord> edges);

struct EdgePage {
  std::vector<EdgeRecord> edges;
  std::optional<EdgeCursor> next;  // exactly when more edges follow
};

// The evidence is charged to the budget of the output as well. With a limit of 0 it does not even look for
// the region.
EdgePage edge_page(MemoryEngine& engine, std::string_view region, EdgeQuery query);

inline constexpr size_t kMaxProvenanceEdges = 10'000;

// The `derived_from` edges that leave these atoms. It stops at one more than the maximum, by which the caller
// knows that there are too many.
std::vector<EdgeKey> provenance_edges(MemoryEngine& engine, std::string_view region,
                                      std::span<const int64_t> atom_ids);

}  // namespace vorlane
