#pragma once

#include <span>
#include <string>
#include <string_view>

namespace vorlane {

// The text in double quotes with a backslash before quotes and backslashes; what does not print is escaped.
// For diagnostics and for the `repr` of records, never for SQL.
std::string debug_quote(std::string_view text);

// Each text quoted so, as in ["a", "b"].
std::string debug_quote_list(std::span<const std::string> texts);

// For a terminal: control characters become escapes such as \r and \x1B, and nothing else changes.
std::string escape_controls(std::string_view text);

}  // namespace vorlane
