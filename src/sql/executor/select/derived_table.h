#pragma once

#include <optional>

#include "sql/executor/query_context.h"
#include "sql/tree/query.h"

namespace vorlane {

// Runs a block whose only source is a derived table without making that table: as one block where it only
// leaves out rows and columns of a stored one, else while its rows come. Nothing: they must be there all at
// once.
std::optional<Relation> select_through_derived_table(const QueryContext& queries, const SelectStmt& select);

}  // namespace vorlane
