#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace vorlane {

// The query of a system table for which SHOW TRIGGERS [ON table] or SHOW MATERIALIZED VIEWS stands. Nothing
// for any other text: that is left to the parser.
std::optional<std::string> find_show_query(std::string_view sql);

}  // namespace vorlane
