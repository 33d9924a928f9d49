#pragma once

#include "sql/parser/parser.h"
#include "sql/tree/query.h"

namespace vorlane {

// Statements that change rows. Where the target has an alias, references through it are resolved: the
// statements that come back know only the table.
InsertStmt parse_insert(Parser& parser);
UpdateStmt parse_update(Parser& parser);
DeleteStmt parse_delete(Parser& parser);

}  // namespace vorlane
