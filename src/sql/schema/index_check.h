#pragma once

#include <optional>
#include <string>

#include "sql/schema/table_schema.h"

namespace vorlane {

// Why a table cannot have this index, as the text of an `Unsupported` error; nothing when it can. An index
// with postings or a graph covers one column of a type that it understands.
std::optional<std::string> find_index_problem(const TableSchema& table, const IndexDef& index);

}  // namespace vorlane
