#pragma once

#include <span>
#include <string>
#include <string_view>

#include "sql/parser/lexer.h"

namespace vorlane {

// Tokens of a text in the canonical layout, which leaves out comments and line breaks: `a>0` becomes `a > 0`.
// Parsed again, the result gives the same tree. The catalog stores definitions in this form.
std::string render_tokens(std::string_view sql, std::span<const Token> tokens);

}  // namespace vorlane
