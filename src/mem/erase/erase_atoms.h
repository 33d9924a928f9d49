#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "core/atom_store.h"

namespace vorlane {

class DatabaseCore;
class RegionView;
class RegionWrite;
struct Region;

struct Erased {
  uint64_t rows = 0;
  std::vector<SlotErasure> keys = {};  // none in a plaintext region, nor for an atom that had lost its key
};

// Removes atoms with all that hangs on them, immutable or not; ids that name no atom of the region are passed
// over. In an encrypted region it refuses atoms that are in use, and the keys go after the commit.
Erased erase_atoms(RegionWrite& write, std::span<const int64_t> ids);

// Erases the ids that `choose` gives. It is asked in a read first, so that a call with nothing to erase needs
// no writer, and again in the write, where nothing can change between the choice and the erasure.
Erased erase_chosen_atoms(DatabaseCore& database, const Region& region,
                          const std::function<std::vector<int64_t>(const RegionView&)>& choose);

}  // namespace vorlane
