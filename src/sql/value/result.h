#pragma once

#include <cstdint>
#include <string>
#include <variant>
#include <vector>

#include "sql/value/column_rows.h"

namespace vorlane {

// What a query gives back.
struct QueryResult {
  std::vector<std::string> columns;
  ColumnRows rows;
};

// How many rows an INSERT, UPDATE, DELETE or the like changed.
struct RowsAffected {
  uint64_t count = 0;
};

// The outcome of one statement; the empty one is that of statements that only do something.
using ExecutionResult = std::variant<std::monostate, RowsAffected, QueryResult>;

}  // namespace vorlane
