#include "mem/edges/edge.h"

#include <algorithm>
#include <array>

#include "mem/error.h"

namespace vorlane {
namespace {

// In the order of EdgeKind.
constexpr std::array<std::string_view, 8> kNames = {"causes",     "contradicts",  "refines",    "precedes",
                                                    "supersedes", "derived_from", "depends_on", "similar_to"};

}  // namespace

std::string_view edge_kind_name(EdgeKind kind) noexcept { return kNames[static_cast<size_t>(kind)]; }

std::optional<EdgeKind> find_edge_kind(std::string_view name) noexcept {
  const auto found = std::ranges::find(kNames, name);
  if (found == kNames.end()) return std::nullopt;
  return static_cast<EdgeKind>(found - kNames.begin());
}

EdgeKind parse_edge_kind(std::string_view name) {
  if (const auto kind = find_edge_kind(name)) return *kind;
  throw invalid("unknown edge kind: {}", name);
}

}  // namespace vorlane
