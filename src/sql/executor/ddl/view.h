#pragma once

#include "sql/executor/ddl/ddl_context.h"
#include "sql/tree/statement.h"

namespace vorlane {

// A view is kept as the text of its query; nothing in it is looked up before it is used.
void execute_create_view(const DdlContext& ddl, const CreateViewStmt& create);
void execute_drop_view(const DdlContext& ddl, const DropViewStmt& drop);

}  // namespace vorlane
