#pragma once

#include "python/binding/definition.h"
#include "python/binding/engine_ref.h"

namespace vorlane {

class DatabaseCore;

// Python's share in a database for the work on memories that needs no model, and so no engine. Any thread may
// use it.
struct MemoryMaintenance : EngineRef<DatabaseCore> {};

template <>
inline constexpr bool kIsPythonClass<MemoryMaintenance> = true;
ClassDefinition describe_memory_maintenance();

}  // namespace vorlane
