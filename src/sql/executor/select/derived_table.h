#pragma once

#include <optional>

#include "sql/executor/query_context.h"
#include "sql/executor/select/view.h"
#include "sql/tree/query.h"

namespace vorlane {

// A derived table that only leaves out rows and columns of a stored one, by a condition that never fails, and
// gives the others in the order of their keys.
std::optional<FilterView> as_filter(const QueryContext& queries, const DerivedTable& derived);

// A block whose only source is such a derived table, as one over the stored table. Null: it is no such one,
// or somebody could tell.
StreamPtr select_through_derived_table(const QueryContext& queries, const SelectStmt& select);

}  // namespace vorlane
