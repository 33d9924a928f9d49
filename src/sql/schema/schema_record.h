#pragma once

#include <string>
#include <string_view>

#include "sql/schema/table_schema.h"

namespace vorlane {

// The definition of a table as the tree `_schema` keeps it. Expressions are stored as their texts; equal
// schemas give equal records. The bytes stand in docs/file-format.md.

// Fails with `InvalidValue` when the schema is too large or could not be stored.
std::string encode_table_schema(const TableSchema& table);

// Reads the records of all versions. Anybody may have written them, so all that the schema says of its own
// columns is checked; it fails with `InvalidValue`.
TableSchema decode_table_schema(std::string_view record);

}  // namespace vorlane
