#pragma once

#include <optional>
#include <string>

#include "sql/parser/parser.h"
#include "sql/tree/query.h"

namespace vorlane {

FromItem parse_table_factor(Parser& parser);

// What stands behind FROM, into the fields of the SELECT that it belongs to.
void parse_from(Parser& parser, SelectStmt& select);

// Whether a join follows.
bool at_join(const Parser& parser) noexcept;
JoinClause parse_join(Parser& parser);

}  // namespace vorlane
