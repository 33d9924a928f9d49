#pragma once

#include <string_view>

#include "base/cancel.h"
#include "base/result.h"
#include "sql_json_path/parse_error.h"
#include "sql_json_path/tree.h"

namespace vorlane {

// Reads the text of a path, such as `strict $.items[*] ? (@.price > 10)`.
Result<CompiledJsonPath, JsonPathParseError> parse_json_path(std::string_view text,
                                                             const CancelFlag* cancel = nullptr);

}  // namespace vorlane
