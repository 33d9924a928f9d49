#pragma once

#include <cstdint>
#include <span>

#include "core/kept_memory.h"

namespace vorlane {

// The atoms of a region that recall keeps in memory, as those see them who erase keys.
class RegionAnnState {
 public:
  virtual ~RegionAnnState() = default;

  // What was decrypted of these atoms goes, and with it they do. They may belong to any region. The caller
  // has the life cycle of keys to himself, so no recall is looking.
  virtual void wipe(std::span<const int64_t> atom_ids) = 0;
};

// Empty until recall fills it, and again when the database needs the room.
using AnnSlot = Kept<RegionAnnState>;

}  // namespace vorlane
