#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace vorlane {

class Catalog;
struct IndexDef;
struct TableSchema;

// Statements that define a table under this name, each with its semicolon and a line feed.

// Only columns, their types, NOT NULL and the primary key.
std::string create_table_sql(const TableSchema& table, std::string_view name);

// One of its indexes. Nothing when the statement above makes it by itself.
std::string create_index_sql(const TableSchema& table, std::string_view name, const IndexDef& index);

// What the table has and these statements lack, by kind.
std::vector<std::string> find_left_out(const TableSchema& table, const Catalog& catalog);

}  // namespace vorlane
