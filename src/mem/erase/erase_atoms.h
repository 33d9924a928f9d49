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
  std::vector<int64_t> spared = {};    // atoms that were named, but must stay
};

// Removes atoms with all that hangs on them, immutable or not; ids that name no atom of the region are passed
// over. In an encrypted region it refuses atoms that are in use, and the keys go after the commit.
Erased erase_atoms(RegionWrite& write, std::span<const int64_t> ids);

struct Selection {
  std::vector<int64_t> ids;
  std::vector<int64_t> spared = {};
};

// Erases what `choose` selects. It is asked in a read, so that a call with nothing to erase needs no writer,
// and again in the write if atoms or edges have changed in between.
Erased erase_selected(DatabaseCore& database, const Region& region,
                      const std::function<Selection(const RegionView&)>& choose);

}  // namespace vorlane
