#pragma once

#include "sql/parser/parser.h"
#include "sql/tree/statement.h"

namespace vorlane {

// CREATE TRIGGER, of which these words were read.
CreateTriggerStmt parse_create_trigger(Parser& parser);

}  // namespace vorlane
