#include "ai/tools/arguments.h"

#include <cmath>

#include "ai/tools/tool.h"
#include "base/parse_float.h"
#include "json/members.h"

namespace vorlane {
namespace {

template <class T>
std::optional<T> as_integer(const JsonValue& value) {
  return value.integer<T>();
}

std::optional<float> as_float(const JsonValue& value) {
  if (value.kind() != JsonValue::Number) return std::nullopt;
  const std::optional<double> number = parse_decimal_float(value.number());
  if (!number || !std::isfinite(*number)) return std::nullopt;
  return static_cast<float>(*number);
}

std::optional<bool> as_boolean(const JsonValue& value) {
  if (value.kind() != JsonValue::Bool) return std::nullopt;
  return value.boolean();
}

}  // namespace

template <class T>
std::optional<T> ToolArguments::read(std::string_view key, std::string_view kind,
                                     std::optional<T> (*convert)(const JsonValue&)) const {
  const JsonValue* argument = arguments_.find(key);
  if (argument == nullptr) return std::nullopt;
  std::optional<T> value = convert(*argument);
  if (!value)
    throw ToolError::bad_arguments(tool_, "'" + std::string(key) + "' must be " + std::string(kind));
  return value;
}

const Text& ToolArguments::required_string(std::string_view key) const {
  const JsonValue* argument = find_member(arguments_, key, JsonValue::String);
  if (argument == nullptr) throw ToolError::bad_arguments(tool_, "missing string '" + std::string(key) + "'");
  return argument->string();
}

uint64_t ToolArguments::unsigned_integer(std::string_view key, uint64_t when_absent) const {
  return read(key, "an integer", as_integer<uint64_t>).value_or(when_absent);
}

std::optional<int64_t> ToolArguments::signed_integer(std::string_view key) const {
  return read(key, "an integer", as_integer<int64_t>);
}

std::optional<float> ToolArguments::number(std::string_view key) const {
  return read(key, "a number", as_float);
}

bool ToolArguments::boolean(std::string_view key) const {
  return read(key, "a boolean", as_boolean).value_or(false);
}

std::vector<Text> ToolArguments::strings(std::string_view key) const {
  return read(key, "an array of strings", as_strings).value_or(std::vector<Text>());
}

std::optional<std::vector<Text>> as_strings(const JsonValue& value) {
  if (value.kind() != JsonValue::Array) return std::nullopt;
  std::vector<Text> strings;
  for (const JsonValue& element : value.array()) {
    if (element.kind() != JsonValue::String) return std::nullopt;
    strings.push_back(element.string());
  }
  return strings;
}

}  // namespace vorlane
