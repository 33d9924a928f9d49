#pragma once

#include "sql/parser/parser.h"

namespace vorlane {

// An expression that is tested, as behind WHERE, HAVING, ON or WHEN.
Expr parse_condition(Parser& parser);

// Refuses one that was read already, when it is taken out of a document.
void check_condition(Parser& parser, const Expr& condition);

}  // namespace vorlane
