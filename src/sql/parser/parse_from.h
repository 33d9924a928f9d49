#pragma once

#include <optional>
#include <string>

#include "sql/parser/parser.h"
#include "sql/tree/query.h"

namespace vorlane {

// One item of a FROM list.
struct FromItem {
  std::string name;
  std::optional<std::string> alias;
  std::optional<std::vector<Expr>> args;  // of a table function; there, but empty, for f()
  Box<DerivedTable> subquery;             // may be empty
  std::optional<JsonTableSpec> json_table;
};
FromItem parse_table_factor(Parser& parser);

// What stands behind FROM, into the fields of the SELECT that it belongs to.
void parse_from(Parser& parser, SelectStmt& select);

// Whether a join follows.
bool at_join(const Parser& parser) noexcept;
JoinClause parse_join(Parser& parser);

}  // namespace vorlane
