#pragma once

#include <optional>
#include <string>
#include <vector>

#include "sql/parser/parser.h"
#include "sql/tree/definitions.h"

namespace vorlane {

// An expression, up to the first token that cannot belong to it. With a strength, it ends before an operator
// that does not bind more strongly.
Expr parse_expr(Parser& parser, int strength = 0);

// One or more expressions, separated by commas.
std::vector<Expr> parse_expr_list(Parser& parser);

// An expression that a definition keeps. It may hold no parameter: when the definition is used,
// the parameters are those of another statement.
StoredExpr parse_stored_expr(Parser& parser);
// The DEFAULT of a column, where COLLATE and NOT NULL behind it belong to the column.
StoredExpr parse_stored_default(Parser& parser);

// Takes `t.*` or `s.t.*` and gives the name before the star.
std::optional<std::string> accept_qualified_wildcard(Parser& parser);

}  // namespace vorlane
