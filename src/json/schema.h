#pragma once

#include <cstdint>
#include <initializer_list>
#include <string_view>

#include "json/value.h"

namespace vorlane {

// The pieces from which tools make the JSON Schemas of their arguments and results.

// An object that has no other members than these. In the second, all are required.
JsonObject object_schema(JsonObject properties, JsonArray required = {});
JsonObject record_schema(std::initializer_list<JsonMember> properties);

// An object that may have other members as well.
JsonObject open_object_schema(JsonObject properties, JsonArray required);

// For conditions: the object has this member, whatever else it has.
JsonObject present_schema(std::string_view name, JsonObject schema);

JsonObject list_schema(JsonValue items);
JsonObject list_schema(JsonValue items, size_t most);  // and at least one
JsonObject nullable_schema(JsonObject schema);

JsonObject type_schema(std::string_view type);  // as in "string"
JsonObject const_schema(JsonValue value);
JsonObject non_empty_string_schema();
JsonObject integer_schema(int64_t least);
JsonObject integer_schema(int64_t least, int64_t most);
JsonObject nullable_integer_schema();
JsonObject f32_number_schema();
JsonObject fraction_schema();  // from 0 to 1

// The schema with further members, or others in place of its own.
JsonObject with_members(JsonObject schema, const JsonObject& members);

// With words for a model. Without a schema, any value will do.
JsonObject described(std::string_view description, JsonObject schema = {});
JsonObject property_schema(std::string_view type, std::string_view description);

}  // namespace vorlane
