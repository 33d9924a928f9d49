#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "base/secret.h"
#include "mem/embedder.h"
#include "mem/region/ann_slot.h"
#include "mem/tables/atom_delete.h"
#include "mem/tables/region_row.h"

namespace vorlane {

class DatabaseCore;

// What comes from the key of an encrypted region.
struct RegionKeys {
  Key32 atom_wrap_key;     // wraps the key of each atom
  Key32 identity_mac_key;  // authenticates idempotency keys and requests
};

// A region as it was when it was attached or looked up. It never changes; attaching anew makes another.
struct Region {
  std::string name;  // folded
  std::string atom_table;
  int64_t id;
  EmbeddingModel model;
  std::shared_ptr<Embedder> embedder;  // null in the operations that need no model
  std::optional<RegionKeys> keys;      // of an encrypted one
  mutable AnnSlot ann_slot;
  mutable std::timed_mutex ann_lock = {};  // held by the reader who fills the slot or brings it up to date

  bool encrypted() const noexcept { return keys.has_value(); }
  RegionAtoms atoms() const noexcept { return {atom_table, id}; }
};

using RegionHandle = std::shared_ptr<const Region>;

// Whether the key that the row of an encrypted region names is in its store. Nothing erases it while the
// caller has a share in the life cycle of keys.
bool has_live_key(DatabaseCore& database, const RegionRow& row);

// Whether an encrypted region has none. A key that cannot be read is not forgotten: whoever needs it fails
// with the store's error.
bool is_forgotten(DatabaseCore& database, const RegionRow& row);
void check_not_forgotten(DatabaseCore& database, const RegionRow& row);

// Unwraps the keys, if the region has any, and fails as the last one does.
RegionHandle make_region(DatabaseCore& database, const RegionRow& row, std::shared_ptr<Embedder> embedder);

}  // namespace vorlane
