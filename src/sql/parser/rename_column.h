#pragma once

#include <string>
#include <string_view>

namespace vorlane {

// The text of an expression in which a column has a new name. Functions, types and strings that happen to
// have the old name stay. Fails like `parse_stored_expression` when the text is no expression.
std::string rename_column(std::string_view expression, std::string_view old_name, std::string_view new_name);

// The same behind OLD and NEW only, in the body of a trigger.
std::string rename_trigger_column(std::string_view sql, std::string_view old_name, std::string_view new_name);

}  // namespace vorlane
