#pragma once

#include <string_view>

#include "base/result.h"
#include "sql_json_path/datetime/value.h"
#include "sql_json_path/error.h"

namespace vorlane {

// Reads a date or time by a template such as "DD Mon YYYY HH24:MI TZH". Which fields the template has decides
// the kind of the result.
Result<JsonPathDatetime, JsonPathEvalError> parse_datetime_template(std::string_view input,
                                                                    std::string_view format);

}  // namespace vorlane
