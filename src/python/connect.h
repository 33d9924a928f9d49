#pragma once

#include "python/binding/definition.h"

namespace vorlane {

// The function that gives programs their databases.
FunctionDefinition describe_connect();

}  // namespace vorlane
