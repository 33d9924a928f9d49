#pragma once

#include "sql/schema/catalog.h"
#include "sql/value/statement_context.h"
#include "txn/write_txn.h"

namespace vorlane {

// Builds the indexes whose lack the catalog has noted (`pk_index_gap`, `fk_index_gap`), and anew those that
// are outdated, as far as that is possible. Fails when rows violate a constraint that nothing has kept so
// far, or when a foreign key refers to nothing; transaction and catalog are then as before.
void repair_indexes(WriteTxn& txn, Catalog& catalog, const StatementContext& context);
// Whether that has anything to do.
bool needs_repair(const SchemaObjects& objects) noexcept;

// In the order in which repairs take them.
std::vector<TablePtr> tables_by_name(const SchemaObjects& objects);

// `build_index`, but a collision in the index of the primary key names that key: the user never made the
// index.
void build_declared_index(WriteTxn& txn, const TableSchema& table, const IndexDef& index,
                          const StatementContext& context);
// The same in the place of what the index had.
void rebuild_index(WriteTxn& txn, const TableSchema& table, const IndexDef& index,
                   const StatementContext& context);

}  // namespace vorlane
