#pragma once

#include <string_view>

#include "mem/engine.h"

namespace vorlane {

// Removes a region with its atoms and all that hangs on them; an encrypted one loses its keys first. It need
// not be attached, nor exist. Throws `RegionInUse` or `AtomInUse` before it changes anything.
void drop_region(MemoryEngine& engine, std::string_view name);

}  // namespace vorlane
