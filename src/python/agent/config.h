#pragma once

#include "ai/run/budget.h"
#include "ai/run/config.h"
#include "python/binding/definition.h"

namespace vorlane {

// What an agent copies when it is made.

template <>
inline constexpr bool kIsPythonClass<AgentConfig> = true;
ClassDefinition describe_agent_config();

template <>
inline constexpr bool kIsPythonClass<AgentBudget> = true;
ClassDefinition describe_agent_budget();

template <>
inline constexpr bool kIsPythonClass<PromptLibrary> = true;
ClassDefinition describe_prompt_library();

}  // namespace vorlane
