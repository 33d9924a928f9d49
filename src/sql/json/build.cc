#include "sql/json/build.h"

#include "sql/json/convert.h"
#include "sql/json/path_operand.h"
#include "sql/value/sql_error.h"
#include "sql/value/value_text.h"

namespace vorlane {
namespace {

// Keys and values in turn; a last one without a partner does not count.
JsonObject pair_elements(JsonValue document) {
  if (document.kind() != JsonValue::Array) throw invalid_value("json_object expects text array");
  JsonArray& elements = document.array();
  std::vector<JsonMember> members;
  for (size_t i = 0; i + 1 < elements.size(); i += 2) {
    if (elements[i].kind() != JsonValue::String) throw invalid_value("json_object key must be string");
    members.push_back({elements[i].string(), std::move(elements[i + 1])});
  }
  return JsonObject(std::move(members));
}

JsonObject pair_lists(const std::vector<Text>& keys, const std::vector<Text>& values) {
  if (keys.size() != values.size()) throw invalid_value("json_object: keys and values must be same length");
  std::vector<JsonMember> members;
  for (size_t i = 0; i < keys.size(); ++i) members.push_back({keys[i], values[i]});
  return JsonObject(std::move(members));
}

JsonObject make_object(std::span<const Value> arguments, const CancelFlag* cancel) {
  if (arguments.size() == 1) return pair_elements(parse_json_operand(arguments[0], cancel));
  if (arguments.size() != 2) throw invalid_value("json_object requires 1 or 2 arguments");
  const std::vector<Text> keys = read_key_list_operand(arguments[0], cancel);
  return pair_lists(keys, read_key_list_operand(arguments[1], cancel));
}

}  // namespace

Value eval_to_json(std::span<const Value> arguments, ValueTag type, const CancelFlag* cancel) {
  return json_to_value(value_to_json(arguments[0], cancel), type, cancel);
}

Value eval_json_build_array(std::span<const Value> arguments, ValueTag type, const CancelFlag* cancel) {
  JsonArray elements;
  elements.reserve(arguments.size());
  for (const Value& argument : arguments) elements.push_back(value_to_json(argument, cancel));
  return json_to_value(elements, type, cancel);
}

Value eval_json_build_object(std::span<const Value> arguments, ValueTag type, const CancelFlag* cancel) {
  if (arguments.size() % 2 != 0)
    throw invalid_value("jsonb_build_object requires an even number of arguments");
  std::vector<JsonMember> members;
  for (size_t i = 0; i < arguments.size(); i += 2) {
    const Value& key = arguments[i];
    if (key.is_null()) continue;
    Text name = key.tag() == ValueTag::Text ? key.as_text() : Text(value_to_display(key));
    members.push_back({std::move(name), value_to_json(arguments[i + 1], cancel)});
  }
  return json_to_value(JsonObject(std::move(members)), type, cancel);
}

Value eval_json_object(std::span<const Value> arguments, const CancelFlag* cancel) {
  return json_to_value(make_object(arguments, cancel), ValueTag::Json, cancel);
}

}  // namespace vorlane
