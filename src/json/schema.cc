#include "json/schema.h"

#include <limits>

#include "json/members.h"
#include "json/number.h"

namespace vorlane {

JsonObject object_schema(JsonObject properties, JsonArray required) {
  JsonObject schema = {{"type", "object"}, {"additionalProperties", false}};
  schema.set("properties", std::move(properties));
  if (!required.empty()) schema.set("required", std::move(required));
  return schema;
}

JsonObject record_schema(std::initializer_list<JsonMember> properties) {
  return object_schema(properties,
                       make_json_array(properties, [](const JsonMember& member) { return member.key; }));
}

JsonObject open_object_schema(JsonObject properties, JsonArray required) {
  return {{"type", "object"}, {"properties", std::move(properties)}, {"required", std::move(required)}};
}

JsonObject present_schema(std::string_view name, JsonObject schema) {
  return {{"properties", JsonObject{{name, std::move(schema)}}}, {"required", JsonArray{name}}};
}

JsonObject list_schema(JsonValue items) { return {{"type", "array"}, {"items", std::move(items)}}; }

JsonObject list_schema(JsonValue items, size_t most) {
  return with_members(list_schema(std::move(items)), {{"minItems", 1}, {"maxItems", most}});
}

JsonObject nullable_schema(JsonObject schema) {
  return {{"anyOf", JsonArray{std::move(schema), type_schema("null")}}};
}

JsonObject type_schema(std::string_view type) { return {{"type", type}}; }
JsonObject const_schema(JsonValue value) { return {{"const", std::move(value)}}; }
JsonObject non_empty_string_schema() { return {{"type", "string"}, {"minLength", 1}}; }
JsonObject integer_schema(int64_t least) { return {{"type", "integer"}, {"minimum", least}}; }

JsonObject integer_schema(int64_t least, int64_t most) {
  return with_members(integer_schema(least), {{"maximum", most}});
}

JsonObject nullable_integer_schema() { return {{"type", JsonArray{"integer", "null"}}}; }

JsonObject f32_number_schema() {
  constexpr float kMost = std::numeric_limits<float>::max();
  return {{"type", "number"}, {"minimum", f32_to_json(-kMost)}, {"maximum", f32_to_json(kMost)}};
}

JsonObject fraction_schema() { return {{"type", "number"}, {"minimum", 0}, {"maximum", 1}}; }
JsonObject with_members(JsonObject schema, const JsonObject& members) {
  for (const JsonMember& member : members) schema.set(member.key, member.value);
  return schema;
}

JsonObject described(std::string_view description, JsonObject schema) {
  schema.set("description", description);
  return schema;
}

JsonObject property_schema(std::string_view type, std::string_view description) {
  return described(description, type_schema(type));
}

}  // namespace vorlane
