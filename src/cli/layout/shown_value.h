#pragma once

#include <string>
#include <string_view>

#include "json/value.h"
#include "sql/value/value.h"

namespace vorlane {

// A value as the shell shows it. Neither fails on damaged bytes.
std::string value_to_display_text(const Value& value, std::string_view null_text);
JsonValue sql_value_to_json(const Value& value);

}  // namespace vorlane
