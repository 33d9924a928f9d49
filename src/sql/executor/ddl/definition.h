#pragma once

#include <cstddef>
#include <string_view>

#include "sql/schema/catalog.h"

namespace vorlane {

// The parts of a table's schema, made of what CREATE TABLE and ADD COLUMN say.

TableColumn make_column(const ColumnSpec& spec, size_t position);
// Fails with `DuplicateColumn`.
std::vector<TableColumn> make_columns(std::span<const ColumnSpec> specs);

// `table` has its columns and its primary key, and the statement calls it `written_name`. A parent that is
// missing is not reported here. Fails with `ColumnNotFound`.
TableForeignKey make_foreign_key(const Catalog& catalog, const TableSchema& table,
                                 std::string_view written_name, const ForeignKeyDef& definition);

}  // namespace vorlane
