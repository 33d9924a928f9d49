#pragma once

#include <string_view>

#include "sql/executor/ddl/ddl_context.h"
#include "sql/tree/statement.h"

namespace vorlane {

void execute_create_trigger(const DdlContext& ddl, const CreateTriggerStmt& create);
void execute_drop_trigger(const DdlContext& ddl, const DropTriggerStmt& drop);

// ENABLE and DISABLE of ALTER TABLE. A trigger that it names may belong to any table.
void switch_triggers(const DdlContext& ddl, std::string_view table, const SwitchTrigger& change);

}  // namespace vorlane
