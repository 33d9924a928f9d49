#pragma once

#include "sql/executor/ddl/ddl_context.h"
#include "sql/tree/statement.h"

namespace vorlane {

// One action of ALTER TABLE. None of them moves a stored value to another slot.
void execute_alter_table(const DdlContext& ddl, const AlterTableStmt& alter);

}  // namespace vorlane
