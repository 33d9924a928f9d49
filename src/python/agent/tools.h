#pragma once

#include "ai/tools/registry.h"
#include "python/binding/definition.h"

namespace vorlane {

template <>
inline constexpr bool kIsPythonClass<ToolRegistry> = true;
ClassDefinition describe_tool_registry();

}  // namespace vorlane
