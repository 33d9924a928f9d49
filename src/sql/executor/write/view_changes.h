#pragma once

#include "sql/executor/outcome.h"
#include "sql/executor/query_context.h"
#include "sql/tree/query.h"

namespace vorlane {

// The view runs only where nothing else tells.
std::vector<SourceColumn> find_view_columns(const QueryContext& queries, const ViewDef& view);

// Changes of a view: its INSTEAD OF triggers fire for each row, and nothing else is written. The outcome is
// the number of rows, whatever the triggers made of them; RETURNING and ON CONFLICT are not looked at.
// Without such a trigger they fail with `CannotModifyView`.
Outcome insert_through_view(const QueryContext& queries, const ViewDef& view, const InsertStmt& insert);
Outcome update_through_view(const QueryContext& queries, const ViewDef& view, const UpdateStmt& update);
Outcome delete_through_view(const QueryContext& queries, const ViewDef& view, const DeleteStmt& deletion);

}  // namespace vorlane
