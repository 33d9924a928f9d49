#pragma once

#include <string>
#include <string_view>

namespace vorlane {

// The text between two such quotes, each one within it doubled: the reverse of unquote().
std::string quote_sql(std::string_view text, char quote);

// The name of a table, a column or an index as a statement must write it: in double quotes only where it
// would not be read back without them.
std::string quote_name(std::string_view name);

}  // namespace vorlane
