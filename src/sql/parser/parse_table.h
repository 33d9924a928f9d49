#pragma once

#include <vector>

#include "sql/parser/parser.h"
#include "sql/tree/statement.h"

namespace vorlane {

// CREATE TABLE, of which these words were read.
CreateTableStmt parse_create_table(Parser& parser, bool temporary);

// A column and what its definition says about the table.
struct ColumnDefinition {
  ColumnSpec column;
  std::vector<TableCheckConstraint> further_checks;  // the column itself has room for its first one
  std::vector<ForeignKeyDef> foreign_keys;
  bool unique = false;
};
ColumnDefinition parse_column_definition(Parser& parser);

}  // namespace vorlane
