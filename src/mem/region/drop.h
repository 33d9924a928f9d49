#pragma once

#include <string_view>

#include "mem/engine.h"

namespace vorlane {

// Removes a region with its atoms and all that hangs on them, then the keys of an encrypted one. It need not
// be attached, nor exist. Throws `RegionInUse` or `AtomInUse` before it changes anything. When the keys
// cannot be erased it fails although the region is gone: the next call, or the next opening, erases them.
void drop_region(MemoryEngine& engine, std::string_view name);

}  // namespace vorlane
