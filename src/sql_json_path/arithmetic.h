#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "sql_json_path/error.h"
#include "sql_json_path/tree.h"

namespace vorlane {

// Exact arithmetic on the texts of JSON numbers. It fails with `DivideByZero`, and with `NumericOverflow`
// when an operand or the result is beyond the limits.
Result<std::string, JsonPathEvalError::Kind> calculate(PathOperator op, std::string_view left,
                                                       std::string_view right);

// None for a number beyond the limits.
std::optional<std::string> negate_number(std::string_view number);

}  // namespace vorlane
