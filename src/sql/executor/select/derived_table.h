#pragma once

#include <optional>

#include "sql/executor/query_context.h"
#include "sql/executor/select/view.h"
#include "sql/tree/query.h"

namespace vorlane {

// A derived table that only leaves out rows and columns of a stored one, by a condition that never fails, and
// gives the others in the order of their keys.
std::optional<FilterView> as_filter(const QueryContext& queries, const DerivedTable& derived);

// Runs a block whose only source is a derived table without making that table: as one block where it only
// leaves out rows and columns of a stored one, else while its rows come. Nothing: they must be there all at
// once.
std::optional<Relation> select_through_derived_table(const QueryContext& queries, const SelectStmt& select);

}  // namespace vorlane
