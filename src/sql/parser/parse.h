#pragma once

#include <string_view>
#include <vector>

#include "sql/parser/qualifiers.h"
#include "sql/tree/statement.h"

namespace vorlane {

// The SQL front end: texts become trees, and what the engine does not execute is refused by name. A text that
// is no SQL fails with `Parse` and "sql parser error: ...", a construct that the engine lacks with
// `Unsupported`. Parsing depends on the text alone, so its result may be kept.

// One statement; a semicolon may follow it.
Statement parse_sql(std::string_view sql, TextOrigin origin);

// The statements of a script, separated by semicolons; at least one.
std::vector<Statement> parse_sql_multi(std::string_view sql, TextOrigin origin);

// An expression that a definition keeps as text: a DEFAULT, a CHECK, the condition of a trigger.
Expr parse_stored_expression(std::string_view sql);

}  // namespace vorlane
