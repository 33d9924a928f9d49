#pragma once

#include <string_view>

#include "sql/value/sql_error.h"
#include "sql/value/value.h"

namespace vorlane {

// The failure of an operation that got a value of a kind it does not take.
inline SqlError type_mismatch(std::string_view expected, const Value& got) {
  return SqlError(SqlError::TypeMismatch, expected, got.data_type().to_string());
}

// Ends such a message where an array stands for a vector: it was a `list`, or had doubles.
inline constexpr std::string_view kHowToPassVector = "; from Python, a vector is np.asarray(x, np.float32)";

// The same where the array stands for a value of a column, none of which holds arrays.
inline std::string_view how_to_pass_list(DataType column) {
  if (column.tag == ValueTag::Vector) return kHowToPassVector;
  const bool is_json = column.tag == ValueTag::Json || column.tag == ValueTag::Jsonb;
  return is_json ? "; from Python, a list is json.dumps(x)" : "";
}

}  // namespace vorlane
