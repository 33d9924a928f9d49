#pragma once

#include "sql/schema/catalog.h"

namespace vorlane {

// What must hold for a definition before it is stored, when it has new columns or foreign keys.

// A generated column may not be computed from another one; fails with `GeneratedColumnReference`. Only what
// computes is looked into, so `a IS NULL` passes.
void check_generated_columns(const TableSchema& table);

// Every foreign key refers to columns that a unique index of an existing table keeps, or its primary key.
// Fails with `Unsupported` or `ColumnNotFound`.
void check_foreign_keys(const TableSchema& table, const Catalog& catalog);

}  // namespace vorlane
