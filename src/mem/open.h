#pragma once

#include <memory>

#include "mem/engine.h"

namespace vorlane {

// The engine of a database: everybody gets the same one, as long as somebody holds it. Opening it creates the
// tables that are missing and mends what a crash left half done. With nothing to do it writes nothing, and so
// waits for no writer.
std::shared_ptr<MemoryEngine> open_memory_engine(std::shared_ptr<DatabaseCore> database);

}  // namespace vorlane
