#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "mem/repair/region_keys.h"

namespace vorlane {

// Where the atom key store and the encrypted regions disagree.
struct SealedDamage {
  std::vector<KeyRef> stray_keys;  // live, but of no row and no segment that stays

  std::map<std::string, std::vector<int64_t>> orphans;  // by table: the rows that nobody can open any more
  std::vector<int64_t> lost_atoms;  // those of them that have no good row in another table

  // Of sealed segments that are half written, lack their key or were built over an orphan.
  std::vector<int64_t> stale_bindings;  // their regions
  std::vector<std::string> stale_trees;

  // Rows that nobody can open now, but whose keys were not erased: they may be in another file. They stay.
  uint64_t keyless_atoms = 0;
  AwaitedSlots awaited_slots;  // which they name, and those of regions whose key is elsewhere

  bool empty() const noexcept {
    return stray_keys.empty() && orphans.empty() && stale_bindings.empty() && stale_trees.empty();
  }
};

// Without an atom key store there is nothing to compare, and all keys are awaited.
SealedDamage find_sealed_damage(KeyRegistry& keys, Connection& connection, std::span<const RegionRow> regions,
                                const RegionKeyReport& region_keys);

// All but the keys, within the caller's transaction.
void delete_damaged(Connection& connection, const SealedDamage& damage);

}  // namespace vorlane
