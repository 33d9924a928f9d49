#pragma once

#include <string_view>

#include "sql/value/sql_error.h"
#include "sql/value/value.h"

namespace vorlane {

// The failure of an operation that got a value of a kind it does not take.
inline SqlError type_mismatch(std::string_view expected, const Value& got) {
  return SqlError(SqlError::TypeMismatch, expected, got.data_type().to_string());
}

}  // namespace vorlane
