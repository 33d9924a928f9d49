#pragma once

#include "sql/parser/parser.h"
#include "sql/parser/statement.h"

namespace vorlane {

// CREATE TRIGGER, of which these words were read.
CreateTriggerStmt parse_create_trigger(Parser& parser);

}  // namespace vorlane
