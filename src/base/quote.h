#pragma once

#include <string>
#include <string_view>

namespace vorlane {

// The text in double quotes with a backslash before quotes and backslashes; what does not print is escaped.
// For diagnostics and for the `repr` of records, never for SQL.
std::string debug_quote(std::string_view text);

}  // namespace vorlane
