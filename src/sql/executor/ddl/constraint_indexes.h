#pragma once

#include <span>

#include "sql/schema/catalog.h"

namespace vorlane {

// Some constraints are kept by an index that the engine makes by itself. These add to a definition what it
// lacks, at the end of its indexes; nothing is built.

// One for each UNIQUE constraint that neither the primary key nor another index keeps. Fails with
// `ColumnNotFound` and `IndexAlreadyExists`.
void add_unique_indexes(TableSchema& table, std::span<const UniqueIndexDef> constraints);

// For a primary key that can be equal though its bytes differ.
void add_primary_key_index(TableSchema& table, const Catalog& catalog);

// For each foreign key, so that the rows which refer to a row of the parent are found. Fails with
// `TableNotFound` and `ColumnNotFound`.
void add_foreign_key_indexes(TableSchema& table, const Catalog& catalog);

}  // namespace vorlane
