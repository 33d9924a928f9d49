#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "mem/write/prepare_atoms.h"

namespace vorlane {

class RegionWrite;

// Stores the atoms under consecutive ids, which it returns. In an encrypted region all their keys are
// reserved with one flush.
std::vector<int64_t> insert_atoms(RegionWrite& write, std::span<const PreparedAtom> atoms);

// Stores one atom with the edges to its sources. It throws `AtomNotLive` for the smallest source that is not,
// before it changes anything.
int64_t insert_atom(RegionWrite& write, const PreparedAtom& atom, const Provenance& provenance = {});

}  // namespace vorlane
