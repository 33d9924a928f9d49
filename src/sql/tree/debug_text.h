#pragma once

#include <string>

#include "sql/tree/statement.h"

namespace vorlane {

// The whole tree as text, for messages and tests. An expression is its kind with its operands in parentheses,
// a statement its kind with named fields. Fields that are empty, absent or off are left out.
std::string debug_text(const Expr& expr);
std::string debug_text(const Statement& statement);

}  // namespace vorlane
