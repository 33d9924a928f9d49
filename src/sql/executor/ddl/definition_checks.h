#pragma once

#include "sql/schema/catalog.h"

namespace vorlane {

// What must hold for a definition before it is stored, when it has new columns, indexes or foreign keys.

// A generated column may not be computed from another one; fails with `GeneratedColumnReference`. Only what
// computes is looked into, so `a IS NULL` passes.
void check_generated_columns(const TableSchema& table);

// What is computed from every row must be able to work for one: the columns that it names are the table's,
// and its functions exist and take these arguments. They fail as computing it would. A DEFAULT is not looked
// at, since it harms only who uses it.
void check_expressions(const TableSchema& table);  // of generated columns and CHECKs
void check_expressions(const TableSchema& table, const IndexDef& index);

// Keys are searched by the type of their column, which one of a materialised view lacks when its values are
// of several. They fail with `TypeMismatch`.
void check_has_type(const TableColumn& column);
void check_key_types(const TableSchema& table, const IndexDef& index);

// Every foreign key refers to columns that a unique index of an existing table keeps, or its primary key.
// Fails with `Unsupported` or `ColumnNotFound`.
void check_foreign_keys(const TableSchema& table, const Catalog& catalog);

}  // namespace vorlane
