#pragma once

#include <optional>

#include "sql/executor/query_context.h"
#include "sql/tree/query.h"

namespace vorlane {

// What the view is defined as. Its text is read when somebody asks for it first.
const SelectQuery& parsed_query(const ViewDef& view);

// The rows of a view, with the names that it gives to its columns. Views may read views, up to 32 deep.
Relation expand_view(const QueryContext& queries, const ViewDef& view);

// The block as one over the view's table, where nobody could tell that from running the view.
std::optional<SelectStmt> inline_view(const QueryContext& queries, const ViewDef& view,
                                      const SelectStmt& select);

}  // namespace vorlane
