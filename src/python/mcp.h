#pragma once

#include "python/binding/definition.h"

namespace vorlane {

// The function behind the command `vorlanedb-mcp`.
FunctionDefinition describe_mcp_main();

}  // namespace vorlane
