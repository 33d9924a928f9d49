#pragma once

#include <cstdint>
#include <string_view>

namespace vorlane {

class MemoryEngine;

struct EvolveOutcome {
  uint64_t links_added;  // without those that a caller had linked already
  float importance;
};

// Links a live atom to its nearest neighbours with `similar_to` edges, in place of those that it got this way
// before, and keeps the two limits as its policy. Its importance becomes what its accesses and its age say.
EvolveOutcome evolve(MemoryEngine& engine, std::string_view region, int64_t atom_id, uint64_t neighbors,
                     float max_distance);

}  // namespace vorlane
