#pragma once

#include "sql/schema/catalog.h"

namespace vorlane {

// Looks for constraints that lack the index which keeps them, and notes one table for each kind of gap. Older
// files have such gaps; a connection builds what is missing before it writes.
void find_constraint_gaps(SchemaObjects& objects);

// Whether some index finds the rows that refer to a row of the parent.
bool has_child_index(const TableSchema& child, const TableForeignKey& foreign_key,
                     std::span<const Collation> referenced_collations);

}  // namespace vorlane
