#pragma once

#include <string>

#include "sql/executor/ddl/ddl_context.h"
#include "sql/tree/statement.h"

namespace vorlane {

// RENAME COLUMN and RENAME TO. The new name goes into all that belongs to the table, into the foreign keys
// that refer to it, and into the checks that wait for the commit. Views, and what the bodies of triggers say
// of tables, stay as they were written.
void rename_table_column(const DdlContext& ddl, const TableSchema& table, const RenameColumn& rename);
void rename_table(const DdlContext& ddl, const TableSchema& table, const RenameTable& rename);

// Whether a new name for this column of its table would change the trigger.
bool trigger_names_column(const TriggerDef& trigger, const std::string& column);

}  // namespace vorlane
