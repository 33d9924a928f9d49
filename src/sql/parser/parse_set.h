#pragma once

#include <optional>

#include "sql/parser/parser.h"
#include "sql/tree/statement.h"

namespace vorlane {

// SET TIME ZONE and SET timezone. None when another variable is set; then only a part of the statement was
// read.
std::optional<SetTimezoneStmt> parse_set_timezone(Parser& parser);

}  // namespace vorlane
