#pragma once

#include <cstdint>
#include <span>

#include "core/kept_memory.h"
#include "txn/txn.h"

namespace vorlane {

// What recall has decrypted of an encrypted region, as writers see it. They call it with the life cycle of
// keys to themselves, so no recall is looking.
class RegionAnnState {
 public:
  virtual ~RegionAnnState() = default;

  // A commit took the atom table from one state to the other. Of this region's rows those with these ids are
  // new or different; there are none when another region was written.
  virtual void table_changed(TreeState before, TreeState after, std::span<const int64_t> atom_ids) = 0;

  // The keys of these atoms are gone, and so must be all that was decrypted with them. They may belong to any
  // region.
  virtual void atoms_erased(std::span<const int64_t> atom_ids) = 0;
};

// Empty until recall fills it, and again when the database needs the room.
using AnnSlot = Kept<RegionAnnState>;

}  // namespace vorlane
