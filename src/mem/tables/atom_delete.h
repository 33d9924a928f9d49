#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "core/slot_file.h"
#include "sql/connection/connection.h"

namespace vorlane {

// The rows of one region in one table.
struct RegionAtoms {
  std::string_view table;
  int64_t region_id;
};

// Ids that name no atom of the region are passed over. Expired atoms count like others.

std::vector<int64_t> existing_atom_ids(Connection& connection, RegionAtoms atoms,
                                       std::span<const int64_t> ids);
std::vector<int64_t> all_atom_ids(Connection& connection, RegionAtoms atoms);

// The keys that sealed rows name, whether they still live or not.
std::vector<KeyRef> atom_key_refs_by_ids(Connection& connection, RegionAtoms atoms,
                                         std::span<const int64_t> ids);
std::vector<KeyRef> all_atom_key_refs(Connection& connection, RegionAtoms atoms);

// Deletes the atoms with all that hangs on them, and returns how many there were. Keys are the caller's
// affair.
uint64_t delete_atoms(Connection& connection, RegionAtoms atoms, std::span<const int64_t> ids);

// Deletes what hangs on atoms: idempotency keys, similarity policies and pairs, edges in both directions.
void delete_atom_dependents(Connection& connection, std::span<const int64_t> ids);

}  // namespace vorlane
