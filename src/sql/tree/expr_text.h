#pragma once

#include <string>

#include "sql/tree/expr.h"

namespace vorlane {

// The name of a computed column that has no alias: "SUM(x + 1)". Only what names something is written out,
// the rest is a question mark, so the text cannot be parsed again.
std::string expr_to_sql(const Expr& expr);

}  // namespace vorlane
