#pragma once

#include "sql/eval/eval.h"

namespace vorlane {

// The code of a scalar function, and what NULL arguments mean to it.
struct ScalarFunction;

// Null when there is none of this name that takes so many arguments.
const ScalarFunction* find_scalar_function(const FunctionCall& call);

// Evaluates all arguments, from left to right, then the function. Fails with `Unsupported` for an unknown
// name and with `InvalidValue` for a wrong number of arguments; NULL arguments come after that.
Value call_scalar_function(const FunctionCall& call, const EvalContext& context);

// The same where somebody has evaluated the arguments, which he cannot do for every function.
bool evaluates_its_arguments(const ScalarFunction& function) noexcept;
Value call_with_values(const ScalarFunction& function, const FunctionCall& call,
                       std::span<const Value> arguments, const EvalContext& context);

}  // namespace vorlane
