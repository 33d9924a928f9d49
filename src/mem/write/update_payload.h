#pragma once

#include <cstdint>
#include <string_view>

#include "json/value.h"

namespace vorlane {

class MemoryEngine;
class RegionWrite;

// Gives a live, mutable atom another payload and leaves all else as it is. False when it has that payload
// already. For any other id it throws `AtomNotLiveMutable`.
bool update_atom_payload(MemoryEngine& engine, std::string_view region, int64_t atom_id,
                         const JsonValue& payload);

// The same within a write. What it refuses, it refuses before it changes anything.
bool update_payload(RegionWrite& write, int64_t atom_id, const JsonValue& payload);

}  // namespace vorlane
