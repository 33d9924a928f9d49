#pragma once

#include "sql/executor/ddl/ddl_context.h"
#include "sql/tree/statement.h"

namespace vorlane {

// CREATE MATERIALIZED VIEW. The query runs even WITH NO DATA: its values decide the types of the columns.
// When the rows cannot be stored, transaction and catalog are as before.
void execute_create_matview(const DdlContext& ddl, const CreateMatviewStmt& create);

// DROP MATERIALIZED VIEW. Views and materialised views that plainly read it keep it, or go too with CASCADE.
void execute_drop_matview(const DdlContext& ddl, const DropMatviewStmt& drop);

}  // namespace vorlane
