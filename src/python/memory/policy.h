#pragma once

#include "mem/erase/evict.h"
#include "python/binding/definition.h"

namespace vorlane {

// Its numbers are checked by the engine, when it is used.
template <>
inline constexpr bool kIsPythonClass<EvictionPolicy> = true;
ClassDefinition describe_eviction_policy();

}  // namespace vorlane
