#include "sql/json/convert.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/hex.h"
#include "json/number.h"
#include "json/parser.h"
#include "json/read.h"
#include "json/write.h"
#include "sql/json/jsonb.h"
#include "sql/value/check_stack.h"
#include "sql/value/sql_error.h"
#include "sql/value/type_mismatch.h"
#include "sql/value/value_text.h"

namespace vorlane {
namespace {

[[noreturn]] void fail_to_read(const JsonError& error) {
  throw invalid_value(fmt::format("invalid JSON: {}", error.message()));
}

JsonArray vector_to_json(std::span<const float> elements) {
  JsonArray numbers;
  numbers.reserve(elements.size());
  for (const float element : elements) numbers.push_back(json_number_from_f64(element).value_or(nullptr));
  return numbers;
}

JsonValue convert(const Value& value, CancelTicker& ticker) {
  ticker.tick();
  switch (value.tag()) {
    case ValueTag::Null:
      return nullptr;
    case ValueTag::Integer:
      return value.as_integer();
    case ValueTag::Real:
      if (!std::isfinite(value.as_real())) throw invalid_value("non-finite number");
      return *json_number_from_f64(value.as_real());
    case ValueTag::Text:
      return value.as_text();
    case ValueTag::Blob:
      return to_hex(value.as_bytes());
    case ValueTag::Boolean:
      return value.as_boolean();
    case ValueTag::Json:
    case ValueTag::Jsonb:
      return parse_json_operand(value, ticker.flag());
    case ValueTag::Array: {
      check_stack();
      JsonArray elements;
      elements.reserve(value.as_array().size());
      for (const Value& element : value.as_array()) elements.push_back(convert(element, ticker));
      return elements;
    }
    case ValueTag::Vector:
      return vector_to_json(value.as_vector());
    default:
      return value_to_display(value);
  }
}

// Whether more than `levels` arrays and objects lie in one another.
bool nests_deeper(const JsonValue& value, int levels) {
  const auto deeper = [levels](const JsonValue& child) { return nests_deeper(child, levels - 1); };
  switch (value.kind()) {
    case JsonValue::Array:
      return levels == 0 || std::any_of(value.array().begin(), value.array().end(), deeper);
    case JsonValue::Object:
      return levels == 0 || std::any_of(value.object().begin(), value.object().end(),
                                        [&](const JsonMember& member) { return deeper(member.value); });
    default:
      return false;
  }
}

}  // namespace

JsonValue value_to_json(const Value& value, const CancelFlag* cancel) {
  CancelTicker ticker(cancel);
  return convert(value, ticker);
}

Value json_to_value(const JsonValue& document, DataType type, const CancelFlag* cancel) {
  if (type.tag != ValueTag::Json && type.tag != ValueTag::Jsonb)
    throw invalid_value(fmt::format("cannot serialize JSON to {}", type.to_string()));
  if (nests_deeper(document, kMaxJsonDepth)) throw invalid_value("recursion limit exceeded");
  if (type.tag == ValueTag::Json) return Value::json(render_json_text(document, cancel));
  std::string bytes;
  jsonb_encode_node(document, bytes, cancel);
  return Value::jsonb(bytes);
}

Value json_to_text(const JsonValue& document, const CancelFlag* cancel) {
  if (document.kind() == JsonValue::String) return Value::text(document.string());
  return Value::text(render_json_text(document, cancel));
}

JsonValue parse_json_operand(const Value& value, const CancelFlag* cancel) {
  if (value.tag() == ValueTag::Json) return parse_json_text(value.as_text(), cancel);
  if (value.tag() == ValueTag::Jsonb) return jsonb_to_json_value(value.as_bytes(), cancel);
  throw type_mismatch("JSON or JSONB", value);
}

JsonValue parse_json_text(std::string_view text, const CancelFlag* cancel) {
  auto document = read_json(text, cancel);
  if (!document) fail_to_read(document.failure());
  return *std::move(document);
}

Value parse_json_literal(const Text& text, const CancelFlag* cancel) {
  if (const auto error = find_json_error(text, cancel)) fail_to_read(*error);
  return Value::json(text);
}

Value parse_jsonb_literal(std::string_view text, const CancelFlag* cancel) {
  std::string why;
  const auto bytes = jsonb_from_text(text, cancel, &why);
  if (!bytes) throw invalid_value(why);
  return Value::jsonb(*bytes);
}

std::optional<Value> try_as_jsonb(const Value& value, const CancelFlag* cancel) {
  if (value.tag() == ValueTag::Jsonb) return value;
  if (value.tag() != ValueTag::Json) return std::nullopt;
  const auto bytes = jsonb_from_text(value.as_text(), cancel);
  return bytes ? std::optional(Value::jsonb(*bytes)) : std::nullopt;
}

}  // namespace vorlane
