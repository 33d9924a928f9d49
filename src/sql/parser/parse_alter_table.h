#pragma once

#include "sql/parser/parser.h"
#include "sql/tree/statement.h"

namespace vorlane {

// ALTER TABLE, of which these words were read.
AlterTableStmt parse_alter_table(Parser& parser);

}  // namespace vorlane
