#pragma once

#include <cstdint>
#include <optional>

#include "base/text.h"
#include "json/value.h"
#include "mem/read_limits.h"

namespace vorlane {

// What is known of an atom without opening it. Times are microseconds since 1970.
struct AtomFacts {
  int64_t id = 0;
  Text kind = {};
  float importance = 0;
  float confidence = 0;
  int64_t created_at = 0;
  std::optional<int64_t> expires_at = {};
  bool immutable = false;
};

// An atom as a caller gets it. Text and payload of a sealed one are wiped by their last holder.
struct AtomHit : AtomFacts {
  Text text = {};
  JsonValue payload = {};
  std::optional<float> relevance = {};       // of one that recall has ranked
  std::optional<float> distance = {};        // likewise, if it has one
  std::optional<uint64_t> graph_depth = {};  // of one that recall has reached over edges
};

inline void charge_read_budget(ReadLimit limit, const AtomHit& hit) {
  charge_read_budget(limit, hit.kind.size() + hit.text.size(), hit.payload);
}

}  // namespace vorlane
