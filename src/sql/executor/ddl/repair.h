#pragma once

#include "sql/executor/ddl/ddl_context.h"

namespace vorlane {

// Builds the indexes whose lack the catalog has noted (`pk_index_gap`, `fk_index_gap`), and anew those that
// are outdated, as far as that is possible. Fails when rows violate a constraint that nothing has kept so
// far, or when a foreign key refers to nothing; transaction and catalog are then as before.
void repair_indexes(const DdlContext& ddl);
// Whether that has anything to do.
bool needs_repair(const SchemaObjects& objects) noexcept;

// In the order in which repairs take them.
std::vector<TablePtr> tables_by_name(const SchemaObjects& objects);

// `build_index` in the place of what the index had. But a collision in the index of the primary key names
// that key: the user never made the index.
void rebuild_index(const DdlContext& ddl, const TableSchema& table, const IndexDef& index);

}  // namespace vorlane
