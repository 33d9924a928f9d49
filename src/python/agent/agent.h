#pragma once

#include "ai/discovery/search.h"
#include "python/binding/definition.h"
#include "python/binding/engine_ref.h"

namespace vorlane {

// Python's share in an agent. Any thread may run it.
struct AgentHandle : EngineRef<const Agent> {};

template <>
inline constexpr bool kIsPythonClass<AgentHandle> = true;
ClassDefinition describe_agent();

template <>
inline constexpr bool kIsPythonClass<AgentReport> = true;
ClassDefinition describe_agent_report();

template <>
inline constexpr bool kIsPythonClass<DiscoveryReport> = true;
ClassDefinition describe_discovery_report();

}  // namespace vorlane
