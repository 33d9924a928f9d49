#pragma once

#include <optional>
#include <string_view>

#include "sql_json_path/datetime/value.h"

namespace vorlane {

// The date or time that a text is by itself: "2024-02-29", "10:30:00.5", "2024-02-29 10:30:00+5:30",
// "10:30:00EST". A date with a leading minus lies before Christ. None for any other text.
std::optional<JsonPathDatetime> parse_datetime_auto(std::string_view text);

}  // namespace vorlane
