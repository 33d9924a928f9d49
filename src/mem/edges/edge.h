#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "json/value.h"

namespace vorlane {

// Edges of the kinds `Supersedes` and `DependsOn` never form a cycle.
enum class EdgeKind : uint8_t {
  Causes,
  Contradicts,
  Refines,
  Precedes,
  Supersedes,
  DerivedFrom,
  DependsOn,
  SimilarTo
};

// A kind is stored, and known to every interface, by its name: "causes", ..., "similar_to".
std::string_view edge_kind_name(EdgeKind kind) noexcept;
std::optional<EdgeKind> find_edge_kind(std::string_view name) noexcept;
EdgeKind parse_edge_kind(std::string_view name);  // throws `Invalid`

// Names one edge. Edges are ordered by these three, the kind by its name.
struct EdgeKey {
  int64_t src;
  int64_t dst;
  EdgeKind kind;

  bool operator==(const EdgeKey&) const = default;
};

// An edge from one atom to another of the same region.
struct EdgeRecord {
  int64_t src;
  int64_t dst;
  EdgeKind kind;
  float weight = 1;
  std::optional<JsonValue> evidence = {};

  EdgeKey key() const noexcept { return {src, dst, kind}; }
};

}  // namespace vorlane
