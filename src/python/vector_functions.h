#pragma once

#include <vector>

#include "python/binding/definition.h"

namespace vorlane {

// The distances that the index for vectors computes, for arrays of NumPy.
std::vector<FunctionDefinition> describe_vector_functions();

}  // namespace vorlane
