#include "sql/json/edit.h"

#include <algorithm>

#include "sql/json/convert.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

void edit_element(JsonArray& elements, int64_t index, JsonValue value, JsonEdit edit) {
  const auto position = find_array_position(elements, index);
  if (!position) {
    if (edit == JsonEdit::Replace) return;
    elements.insert(index < 0 ? elements.begin() : elements.end(), std::move(value));
  } else if (edit == JsonEdit::Replace || edit == JsonEdit::Set) {
    elements[*position] = std::move(value);
  } else {
    elements.insert(elements.begin() + *position + (edit == JsonEdit::InsertAfter), std::move(value));
  }
}

void edit_member(JsonObject& members, const Text& key, JsonValue value, JsonEdit edit) {
  const bool exists = members.find(key) != nullptr;
  if (exists && edit >= JsonEdit::InsertBefore)
    throw invalid_value("cannot replace existing key; jsonb_set replaces a key's value");
  if (exists || edit != JsonEdit::Replace) members.set(key, std::move(value));
}

void strip_nulls(JsonValue& value, CancelTicker& ticker) {
  ticker.tick();
  if (value.kind() == JsonValue::Array) {
    for (JsonValue& element : value.array()) strip_nulls(element, ticker);
  } else if (value.kind() == JsonValue::Object) {
    std::vector<JsonMember> members = std::move(value.object()).take_members();
    std::erase_if(members, [](const JsonMember& member) { return member.value.is_null(); });
    for (JsonMember& member : members) strip_nulls(member.value, ticker);
    value = JsonObject(std::move(members));
  }
}

// Whether an optional argument is TRUE, which no other type can say.
bool read_flag(std::span<const Value> arguments, size_t position, bool otherwise) {
  if (arguments.size() <= position) return otherwise;
  return arguments[position].tag() == ValueTag::Boolean && arguments[position].as_boolean();
}

// The edit that the arguments ask for: a document, a path, and a value, which as TEXT must itself be JSON.
Value edit_document(std::span<const Value> arguments, JsonEdit edit, ValueTag type,
                    const CancelFlag* cancel) {
  JsonValue document = parse_json_operand(arguments[0], cancel);
  const JsonPath path = read_path_operand(arguments[1], cancel);
  const Value& given = arguments[2];
  JsonValue value =
      given.tag() == ValueTag::Text ? parse_json_text(given.as_text(), cancel) : value_to_json(given, cancel);
  json_set_at_path(document, path, std::move(value), edit);
  return json_to_value(document, type, cancel);
}

}  // namespace

void json_set_at_path(JsonValue& document, std::span<const PathStep> path, JsonValue value, JsonEdit edit) {
  if (path.empty()) return;
  JsonValue* parent = walk_json_path_parent(document, path.first(path.size() - 1));
  if (parent == nullptr) return;
  const auto* key = std::get_if<Text>(&path.back());
  const auto* index = std::get_if<int64_t>(&path.back());
  if (parent->kind() == JsonValue::Array && index != nullptr)
    edit_element(parent->array(), *index, std::move(value), edit);
  if (parent->kind() == JsonValue::Object && key != nullptr)
    edit_member(parent->object(), *key, std::move(value), edit);
}

Value eval_json_set(std::span<const Value> arguments, ValueTag type, const CancelFlag* cancel) {
  const bool create = read_flag(arguments, 3, true);
  return edit_document(arguments, create ? JsonEdit::Set : JsonEdit::Replace, type, cancel);
}

Value eval_json_insert(std::span<const Value> arguments, ValueTag type, const CancelFlag* cancel) {
  const bool after = read_flag(arguments, 3, false);
  return edit_document(arguments, after ? JsonEdit::InsertAfter : JsonEdit::InsertBefore, type, cancel);
}

Value eval_json_strip_nulls(std::span<const Value> arguments, ValueTag type, const CancelFlag* cancel) {
  JsonValue document = parse_json_operand(arguments[0], cancel);
  CancelTicker ticker(cancel);
  strip_nulls(document, ticker);
  return json_to_value(document, type, cancel);
}

}  // namespace vorlane
