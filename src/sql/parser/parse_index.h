#pragma once

#include "sql/parser/parser.h"
#include "sql/tree/statement.h"

namespace vorlane {

// CREATE INDEX, of which these words were read.
CreateIndexStmt parse_create_index(Parser& parser, bool unique);

}  // namespace vorlane
