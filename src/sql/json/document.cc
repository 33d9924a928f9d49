#include "sql/json/document.h"

#include "sql/json/convert.h"
#include "sql/json/jsonb.h"
#include "sql/json/jsonb_lookup.h"
#include "sql/json/path_operand.h"

namespace vorlane {
namespace {

template <class Found>
std::optional<JsonPart> part_of(const Found& found) {
  if (!found) return std::nullopt;
  return JsonPart(*found);
}

}  // namespace

JsonValue::Kind JsonPart::kind() const noexcept {
  // In the order of JsonbType.
  constexpr JsonValue::Kind kKinds[] = {JsonValue::Null,   JsonValue::Bool,   JsonValue::Bool,
                                        JsonValue::Number, JsonValue::Number, JsonValue::String,
                                        JsonValue::Array,  JsonValue::Object};
  return tree_ != nullptr ? tree_->kind() : kKinds[static_cast<int>(node_.type)];
}

int64_t JsonPart::size(const CancelFlag* cancel) const {
  switch (kind()) {
    case JsonValue::Array:
      return tree_ != nullptr ? tree_->array().size() : count_jsonb_nodes(node_.payload, cancel);
    case JsonValue::Object:
      return tree_ != nullptr ? tree_->object().size() : count_jsonb_nodes(node_.payload, cancel) / 2;
    default:
      return 0;
  }
}

std::optional<JsonPart> JsonPart::member(std::string_view key, const CancelFlag* cancel) const {
  return tree_ != nullptr ? part_of(tree_->find(key)) : part_of(jsonb_object_field(node_, key, cancel));
}

std::optional<JsonPart> JsonPart::element(int64_t index, const CancelFlag* cancel) const {
  if (tree_ == nullptr) return part_of(jsonb_array_element(node_, index, cancel));
  if (tree_->kind() != JsonValue::Array) return std::nullopt;
  const auto position = find_array_position(tree_->array(), index);
  return part_of(position ? &tree_->array()[*position] : nullptr);
}

Value JsonPart::to_value(DataType type, const CancelFlag* cancel) const {
  if (tree_ != nullptr) return json_to_value(*tree_, type, cancel);
  if (type == ValueTag::Jsonb) return Value::jsonb(node_.bytes);
  return json_to_value(jsonb_to_json_value(node_.bytes, cancel), type, cancel);
}

Value JsonPart::to_text(const CancelFlag* cancel) const {
  if (tree_ != nullptr) return tree_->is_null() ? Value() : json_to_text(*tree_, cancel);
  if (node_.type == JsonbType::Null) return Value();
  if (node_.type == JsonbType::String) return Value::text(jsonb_string(node_));
  return Value::text(jsonb_to_text(node_.bytes, cancel));
}

JsonDocument::JsonDocument(const Value& value, const CancelFlag* cancel)
    : tree_(value.tag() == ValueTag::Jsonb ? JsonValue() : parse_json_operand(value, cancel)),
      top_(value.tag() == ValueTag::Jsonb ? JsonPart(read_jsonb_node(value.as_bytes())) : JsonPart(tree_)) {}

}  // namespace vorlane
