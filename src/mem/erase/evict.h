#pragma once

#include <cstdint>
#include <string_view>
#include <variant>

#include "json/value.h"

namespace vorlane {

class MemoryEngine;

// Atoms older than that, which must be above 0, whose rows count no access. It knows nothing of recalls.
struct EvictStale {
  int64_t older_than_micros;
};
// All but this share, above 0 and at most 1; those go that were used longest ago, recalls included.
struct EvictLru {
  float keep_fraction;
};
struct EvictExpired {};
// Atoms that are below both.
struct EvictLowImportance {
  float importance_threshold;
  float confidence_threshold;
};
// Every atom. No other policy takes immutable ones.
struct EvictPurgeRegion {};
// Atoms whose payload contains this.
struct EvictPredicateMatch {
  JsonValue predicate;
};

using EvictionPolicy = std::variant<EvictStale, EvictLru, EvictExpired, EvictLowImportance, EvictPurgeRegion,
                                    EvictPredicateMatch>;

// Forgets what the policy selects, expired or not, and returns how many atoms that were.
uint64_t evict(MemoryEngine& engine, std::string_view region, const EvictionPolicy& policy);

}  // namespace vorlane
