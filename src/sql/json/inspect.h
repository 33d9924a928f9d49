#pragma once

#include <span>

#include "base/cancel.h"
#include "sql/value/value.h"

namespace vorlane {

// The functions that look into a JSON or JSONB document.

Value eval_json_typeof(std::span<const Value> arguments, const CancelFlag* cancel);
Value eval_json_array_length(std::span<const Value> arguments, const CancelFlag* cancel);
Value eval_json_object_length(std::span<const Value> arguments, const CancelFlag* cancel);
Value eval_json_pretty(std::span<const Value> arguments, const CancelFlag* cancel);

// Whether a TEXT or JSON value is JSON text. Every other value is none.
Value eval_json_valid(std::span<const Value> arguments, const CancelFlag* cancel);

// JSON_EXTRACT: the text of what a path such as $.a[0] leads to.
Value eval_json_extract(std::span<const Value> arguments, const CancelFlag* cancel);

// JSON_EXTRACT_PATH and JSON_EXTRACT_PATH_TEXT: what the arguments after the document lead to, one step each.
Value eval_json_extract_path(std::span<const Value> arguments, ValueTag type, const CancelFlag* cancel);
Value eval_json_extract_path_text(std::span<const Value> arguments, const CancelFlag* cancel);

}  // namespace vorlane
