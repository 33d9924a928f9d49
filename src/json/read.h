#pragma once

#include <optional>
#include <string_view>

#include "base/cancel.h"
#include "base/result.h"
#include "json/error.h"
#include "json/value.h"

namespace vorlane {

// The document that a whole text is, or why it is none. A tripped flag throws `Interrupted`.
Result<JsonValue, JsonError> read_json(std::string_view text, const CancelFlag* cancel = nullptr);

// The same for decrypted private text: every string and key of the document is overwritten when it goes.
Result<JsonValue, JsonError> read_secret_json(std::string_view text, const CancelFlag* cancel = nullptr);

// Why a text is no JSON, or nothing when it is. Builds no document.
std::optional<JsonError> find_json_error(std::string_view text, const CancelFlag* cancel = nullptr);

}  // namespace vorlane
