#pragma once

#include <string>
#include <string_view>

namespace vorlane {

struct TableSchema;

// Statements that define a table under this name, each with its semicolon and a line feed.

// Only columns, their types, NOT NULL and the primary key.
std::string create_table_sql(const TableSchema& table, std::string_view name);

// All indexes that the statement above does not make by itself.
std::string create_indexes_sql(const TableSchema& table, std::string_view name);

}  // namespace vorlane
