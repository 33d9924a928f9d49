#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/cancel.h"
#include "json/value.h"

namespace vorlane {

// Appends a document as one JSONB node. Fails with `InvalidValue` on a number beyond every float.
void jsonb_encode_node(const JsonValue& value, std::string& out, const CancelFlag* cancel = nullptr);

// The document of a whole JSONB value.
JsonValue jsonb_to_json_value(std::string_view bytes, const CancelFlag* cancel = nullptr);

// The JSONB bytes of a JSON text. None for a text that is no JSON, or holds what JSONB cannot: a number
// beyond every float, or U+0000. `why`, when given, then says which.
std::optional<std::string> jsonb_from_text(std::string_view text, const CancelFlag* cancel = nullptr,
                                           std::string* why = nullptr);

// The compact JSON text of a whole JSONB value.
std::string jsonb_to_text(std::string_view bytes, const CancelFlag* cancel = nullptr);

}  // namespace vorlane
