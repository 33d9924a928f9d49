#pragma once

#include <cmath>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "base/parse_float.h"
#include "json/value.h"

namespace vorlane {

// For documents that others wrote: a member of another kind is as good as none, and what is no object has no
// members.

inline const JsonValue* find_member(const JsonValue& object, std::string_view key, JsonValue::Kind kind) {
  const JsonValue* member = object.find(key);
  return member != nullptr && member->kind() == kind ? member : nullptr;
}

// Null where there is none.
inline const JsonValue& member_or_null(const JsonValue& object, std::string_view key) {
  static const JsonValue null;
  const JsonValue* member = object.find(key);
  return member != nullptr ? *member : null;
}

inline std::optional<Text> find_string(const JsonValue& object, std::string_view key) {
  const JsonValue* member = find_member(object, key, JsonValue::String);
  return member != nullptr ? std::optional(member->string()) : std::nullopt;
}

inline Text string_or_empty(const JsonValue& object, std::string_view key) {
  const JsonValue* member = find_member(object, key, JsonValue::String);
  return member != nullptr ? member->string() : Text();
}

inline const JsonArray* find_array(const JsonValue& object, std::string_view key) {
  const JsonValue* member = find_member(object, key, JsonValue::Array);
  return member != nullptr ? &member->array() : nullptr;
}

// Those elements of an array that are strings.
inline std::vector<Text> strings_among(const JsonValue& object, std::string_view key) {
  std::vector<Text> strings;
  if (const JsonArray* elements = find_array(object, key))
    for (const JsonValue& element : *elements)
      if (element.kind() == JsonValue::String) strings.push_back(element.string());
  return strings;
}

inline std::optional<bool> find_boolean(const JsonValue& object, std::string_view key) {
  const JsonValue* member = find_member(object, key, JsonValue::Bool);
  return member != nullptr ? std::optional(member->boolean()) : std::nullopt;
}

inline std::optional<double> find_finite_number(const JsonValue& object, std::string_view key) {
  const JsonValue* member = find_member(object, key, JsonValue::Number);
  const std::optional<double> number =
      member != nullptr ? parse_decimal_float(member->number()) : std::nullopt;
  return number && std::isfinite(*number) ? number : std::nullopt;
}

template <std::integral T>
std::optional<T> find_integer(const JsonValue& object, std::string_view key) {
  return member_or_null(object, key).integer<T>();
}

// For writing.

template <class T>
JsonValue json_or_null(const std::optional<T>& value) {
  return value ? JsonValue(*value) : JsonValue();
}

// An array with one element for each of a range, made by `convert`.
template <class Range, class Convert>
JsonArray make_json_array(const Range& items, Convert convert) {
  JsonArray elements;
  elements.reserve(std::size(items));
  for (const auto& item : items) elements.emplace_back(convert(item));
  return elements;
}

}  // namespace vorlane
