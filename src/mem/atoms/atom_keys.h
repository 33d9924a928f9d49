#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "core/slot_file.h"
#include "sql/value/value.h"

namespace vorlane {

class Connection;
class DatabaseCore;

// The keys that rows of sealed atoms name. Each row begins with the atom's id, and has `key_slot` at that
// position and `key_gen` behind it.
std::vector<KeyRef> decode_atom_key_rows(std::span<const Row> rows, size_t slot_position);

// The wrapped key for each reference, or nothing where it was erased: such an atom counts as absent. The
// answer holds as long as the frame that the caller is in. A missing store is `Invalid`, unless nothing is
// asked for.
std::vector<std::optional<WrappedKey>> read_atom_key_records(DatabaseCore& database,
                                                             std::span<const KeyRef> keys);

// Before keys are reserved, which begins a store where there is none. Beside that one the next opening would
// take the atoms of the missing store for forgotten, and delete them: so while there are any, it is
// `Invalid`.
void check_atom_store_not_missing(DatabaseCore& database, Connection& connection);

}  // namespace vorlane
