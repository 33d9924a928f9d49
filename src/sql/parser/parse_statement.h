#pragma once

#include "sql/parser/parser.h"
#include "sql/tree/statement.h"

namespace vorlane {

// One statement of any kind, up to what cannot belong to it.
Statement parse_statement(Parser& parser);

}  // namespace vorlane
