#pragma once

#include "sql/executor/ddl/ddl_context.h"
#include "sql/tree/statement.h"

namespace vorlane {

// DROP TABLE, with its indexes and triggers. A table that others refer to stays.
void execute_drop_table(const DdlContext& ddl, const DropTableStmt& drop);
// The same for a table that was found under `name`, also one of a materialised view.
void drop_table(const DdlContext& ddl, const TableSchema& table, std::string_view name);

// DROP INDEX. An index that a constraint needs stays.
void execute_drop_index(const DdlContext& ddl, const DropIndexStmt& drop);

// Removes all that is stored of one of the tables of `catalog`, whoever refers to it.
void drop_stored_table(WriteTxn& txn, const Catalog& catalog, const TableSchema& table);

}  // namespace vorlane
