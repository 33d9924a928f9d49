#include "sql/json/inspect.h"

#include <fmt/format.h>

#include "json/read.h"
#include "json/write.h"
#include "sql/json/convert.h"
#include "sql/json/document.h"
#include "sql/json/path_operand.h"
#include "sql/value/number_text.h"
#include "sql/value/sql_error.h"
#include "sql/value/type_mismatch.h"
#include "sql/value/value_text.h"

namespace vorlane {
namespace {

// What one argument of JSON_EXTRACT_PATH leads to.
std::optional<JsonPart> take_named_step(const JsonPart& part, const Value& argument,
                                        const CancelFlag* cancel) {
  const Text step = argument.tag() == ValueTag::Text ? argument.as_text() : Text(value_to_display(argument));
  if (part.kind() != JsonValue::Array) return part.member(step, cancel);
  const auto index = read_integer(step);
  if (!index) throw invalid_value(fmt::format("array path key not integer: {}", step.view()));
  return part.element(*index, cancel);
}

// None when a step is NULL or leads nowhere.
std::optional<JsonPart> follow_arguments(JsonPart part, std::span<const Value> steps,
                                         const CancelFlag* cancel) {
  for (const Value& step : steps) {
    if (step.is_null()) return std::nullopt;
    const auto next = take_named_step(part, step, cancel);
    if (!next) return std::nullopt;
    part = *next;
  }
  return part;
}

}  // namespace

Value eval_json_typeof(std::span<const Value> arguments, const CancelFlag* cancel) {
  // In the order of JsonValue::Kind.
  constexpr const char* kNames[] = {"null", "boolean", "number", "string", "array", "object"};
  return Value::text(kNames[JsonDocument(arguments[0], cancel).top().kind()]);
}

Value eval_json_array_length(std::span<const Value> arguments, const CancelFlag* cancel) {
  const JsonDocument document(arguments[0], cancel);
  if (document.top().kind() != JsonValue::Array)
    throw invalid_value("jsonb_array_length called on non-array");
  return Value::integer(document.top().size(cancel));
}

Value eval_json_object_length(std::span<const Value> arguments, const CancelFlag* cancel) {
  const JsonDocument document(arguments[0], cancel);
  if (document.top().kind() != JsonValue::Object)
    throw invalid_value("jsonb_object_length called on non-object");
  return Value::integer(document.top().size(cancel));
}

Value eval_json_pretty(std::span<const Value> arguments, const CancelFlag* cancel) {
  return Value::text(render_json_pretty(parse_json_operand(arguments[0], cancel), cancel));
}

Value eval_json_valid(std::span<const Value> arguments, const CancelFlag* cancel) {
  const Value& value = arguments[0];
  if (value.tag() != ValueTag::Text && value.tag() != ValueTag::Json) return Value::boolean(false);
  return Value::boolean(!find_json_error(value.as_text(), cancel));
}

Value eval_json_extract(std::span<const Value> arguments, const CancelFlag* cancel) {
  if (arguments[1].tag() != ValueTag::Text) throw type_mismatch("TEXT path", arguments[1]);
  const JsonDocument document(arguments[0], cancel);
  const JsonPath path = parse_simple_json_path(arguments[1].as_text(), cancel);
  const auto found = walk_json_path(document.top(), path, cancel);
  return found ? found->to_text(cancel) : Value();
}

Value eval_json_extract_path(std::span<const Value> arguments, ValueTag type, const CancelFlag* cancel) {
  const JsonDocument document(arguments[0], cancel);
  const auto found = follow_arguments(document.top(), arguments.subspan(1), cancel);
  return found ? found->to_value(type, cancel) : Value();
}

Value eval_json_extract_path_text(std::span<const Value> arguments, const CancelFlag* cancel) {
  const JsonDocument document(arguments[0], cancel);
  const auto found = follow_arguments(document.top(), arguments.subspan(1), cancel);
  return found ? found->to_text(cancel) : Value();
}

}  // namespace vorlane
