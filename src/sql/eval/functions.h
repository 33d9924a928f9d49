#pragma once

#include <span>
#include <string_view>

#include "sql/eval/eval.h"

namespace vorlane {

// A function that SQL can call by name: see the catalogue in functions.cc.
struct ScalarFunction;

// Null when there is none. Names are in upper case.
const ScalarFunction* find_scalar_function(std::string_view name) noexcept;

// Evaluates all arguments, from left to right, then the function. Fails with `Unsupported` for an unknown
// name and with `InvalidValue` for a wrong number of arguments; NULL arguments come after that.
Value call_scalar_function(const FunctionCall& call, const EvalContext& context);

}  // namespace vorlane
