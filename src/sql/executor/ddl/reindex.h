#pragma once

#include "sql/executor/ddl/ddl_context.h"
#include "sql/tree/statement.h"

namespace vorlane {

// REINDEX builds indexes anew from the rows: all of them, or none when one fails. With those of a whole table
// it also lets the INTERVAL columns of older files compare by length.
void execute_reindex(const DdlContext& ddl, const ReindexStmt& reindex);

}  // namespace vorlane
