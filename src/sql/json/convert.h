#pragma once

#include <optional>
#include <string_view>

#include "base/cancel.h"
#include "json/value.h"
#include "sql/value/value.h"

namespace vorlane {

// The document that a value becomes inside another one: numbers and booleans stay what they are, JSON and
// JSONB are embedded, ARRAY and VECTOR become arrays, everything else its text.
JsonValue value_to_json(const Value& value, const CancelFlag* cancel = nullptr);

// A finished document as a value of type JSON or JSONB. Any other type, and a document that nests deeper than
// a text may, fail with `InvalidValue`.
Value json_to_value(const JsonValue& document, DataType type, const CancelFlag* cancel = nullptr);

// A document as TEXT: a string without its quotes, everything else as JSON.
Value json_to_text(const JsonValue& document, const CancelFlag* cancel = nullptr);

// The document of a JSON or JSONB value; any other one fails with `TypeMismatch`.
JsonValue parse_json_operand(const Value& value, const CancelFlag* cancel = nullptr);

// The document of a text; one that is no JSON fails with `InvalidValue`.
JsonValue parse_json_text(std::string_view text, const CancelFlag* cancel = nullptr);

// A text as a JSON value, which keeps it as it is written, and as a JSONB value. A text that is no JSON fails
// with `InvalidValue`.
Value parse_json_literal(const Text& text, const CancelFlag* cancel = nullptr);
Value parse_jsonb_literal(std::string_view text, const CancelFlag* cancel = nullptr);

// A JSON or JSONB value as JSONB. None for any other value, and for a document that JSONB cannot hold.
std::optional<Value> try_as_jsonb(const Value& value, const CancelFlag* cancel = nullptr);

inline bool holds_json(const Value& value) noexcept {
  return value.tag() == ValueTag::Json || value.tag() == ValueTag::Jsonb;
}

}  // namespace vorlane
