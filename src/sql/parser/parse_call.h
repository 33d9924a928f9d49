#pragma once

#include <string>

#include "sql/parser/parser.h"
#include "sql/tree/expr.h"

namespace vorlane {

// The call of a function, aggregate or window function whose name, in upper case, was read; its parentheses
// come next.
Expr parse_function_call(Parser& parser, std::string name);

}  // namespace vorlane
