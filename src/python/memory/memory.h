#pragma once

#include <vector>

#include "python/binding/definition.h"
#include "python/binding/engine_ref.h"

namespace vorlane {

class MemoryEngine;

// Python's share in the memory engine of a database, which stays open for it. Any thread may use it. Each
// method converts its arguments and has one function of the engine `run`.
struct Memory : EngineRef<MemoryEngine> {};

template <>
inline constexpr bool kIsPythonClass<Memory> = true;
ClassDefinition describe_memory();

// Its methods from other files, in the order in which the class has them.
std::vector<FunctionDefinition> describe_remember_methods();
std::vector<FunctionDefinition> describe_recall_methods();
std::vector<FunctionDefinition> describe_atom_methods();
std::vector<FunctionDefinition> describe_recall_settings();

}  // namespace vorlane
