#pragma once

#include <optional>

#include "sql/executor/query_context.h"
#include "sql/parser/query.h"

namespace vorlane {

// What the view is defined as. Its text is read when somebody asks for it first.
const SelectQuery& parsed_query(const ViewDef& view);

// The rows of a view, with the names that it gives to its columns. Views may read views, up to 32 deep.
Relation expand_view(const QueryContext& context, const ViewDef& view);

// The block as one over the view's table, when the view only leaves rows out and both conditions can be
// joined without a change in what they do. The table's keys and indexes then serve the block.
std::optional<SelectStmt> inline_view(const QueryContext& context, const ViewDef& view,
                                      const SelectStmt& select);

}  // namespace vorlane
