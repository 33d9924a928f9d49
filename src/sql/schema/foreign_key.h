#pragma once

#include <span>
#include <vector>

#include "base/result.h"
#include "sql/schema/table_schema.h"
#include "sql/value/sql_error.h"

namespace vorlane {

// What a foreign key refers to: columns of the parent table, their collations, and what finds a parent row by
// them.
struct ResolvedForeignKey {
  std::vector<ColumnPosition> columns;
  std::vector<Collation> collations;
  const IndexDef* backing_index = nullptr;  // null: the parent's own tree; belongs to the parent's schema
};

// The failure is a `ColumnNotFound` or a `ForeignKeyViolation`.
Result<ResolvedForeignKey, SqlError> try_resolve_foreign_key(const TableSchema& parent,
                                                             const TableForeignKey& foreign_key);
ResolvedForeignKey resolve_foreign_key(const TableSchema& parent, const TableForeignKey& foreign_key);

// The same without what finds a parent row, which there need not be.
ResolvedForeignKey resolve_referenced_columns(const TableSchema& parent, const TableForeignKey& foreign_key);

// Whether the index finds the rows that are equal by primary key where equal keys can have different bytes. A
// table whose keys compare bytewise needs no such index, and none qualifies.
bool index_backs_primary_key(const TableSchema& table, const IndexDef& index);
bool needs_primary_key_index(const TableSchema& table);
bool lacks_primary_key_index(const TableSchema& table);

// The first index of the child that finds the rows which refer to a row of the parent; null when there is
// none.
const IndexDef* find_child_index(const TableSchema& child, const TableForeignKey& foreign_key,
                                 std::span<const Collation> referenced_collations);

}  // namespace vorlane
