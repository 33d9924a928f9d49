#pragma once

#include <optional>
#include <string_view>

#include "json/value.h"

namespace vorlane {

// Models put words around the JSON that they are asked for. This reads the first array or object that stands
// outside of quotes, and gives nothing when that one is no JSON.
std::optional<JsonValue> read_embedded_json(std::string_view text);

}  // namespace vorlane
