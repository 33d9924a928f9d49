#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "mem/atoms/new_atom.h"

namespace vorlane {

class MemoryEngine;

// Stores an atom with the edges to its sources, all or nothing, and returns its id.
int64_t remember(MemoryEngine& engine, std::string_view region, const NewAtom& atom,
                 const Provenance& provenance = {});

// Stores all atoms or none, with one call of the embedder and one commit. Their ids are consecutive. Without
// atoms it does not even look for the region.
std::vector<int64_t> remember_batch(MemoryEngine& engine, std::string_view region,
                                    std::span<const NewAtom> atoms);

}  // namespace vorlane
