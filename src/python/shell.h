#pragma once

#include "python/binding/definition.h"

namespace vorlane {

FunctionDefinition describe_cli_main();

}  // namespace vorlane
