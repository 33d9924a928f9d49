#pragma once

#include <string_view>

#include "mem/edges/edge.h"

namespace vorlane {

class MemoryEngine;
class RegionWrite;

// Both ends must be live atoms of the region, else these throw `AtomNotLive`. A `similar_to` edge that they
// set or remove is no longer one that similarity maintenance owns.

// Makes the edge, or gives the one that exists this weight and this evidence. An edge from an atom to itself
// is a `LinkCycle` whatever its kind.
void link(MemoryEngine& engine, std::string_view region, const EdgeRecord& edge);

// False when there is no such edge.
bool unlink(MemoryEngine& engine, std::string_view region, const EdgeKey& edge);

// link() within a write. What it refuses, it refuses before it changes anything.
void link_atoms(RegionWrite& write, const EdgeRecord& edge);

// Only writes the row, for those who know that the edge is sound.
void link_upsert_edge(RegionWrite& write, const EdgeRecord& edge);

}  // namespace vorlane
