#include "sql/json/path_operand.h"

#include <algorithm>

#include "base/utf8.h"
#include "sql/json/convert.h"
#include "sql/value/number_text.h"
#include "sql/value/sql_error.h"
#include "sql/value/type_mismatch.h"

namespace vorlane {
namespace {

std::string_view trim_quotes(std::string_view text, char quote) {
  while (text.starts_with(quote)) text.remove_prefix(1);
  while (text.ends_with(quote)) text.remove_suffix(1);
  return text;
}

PathStep make_step(std::string_view text) {
  if (const auto index = read_integer(text)) return *index;
  return Text(text);
}

// What stands between the braces of "{a,b,0}". Commas always separate, also inside quotes.
JsonPath read_brace_list(std::string_view list, const CancelFlag* cancel) {
  JsonPath path;
  if (list.empty()) return path;
  CancelTicker ticker(cancel);
  for (;;) {
    ticker.tick();
    const size_t comma = list.find(',');
    path.push_back(make_step(trim_quotes(trim_white_space(list.substr(0, comma)), '"')));
    if (comma == std::string_view::npos) return path;
    list.remove_prefix(comma + 1);
  }
}

PathStep read_bracket(std::string_view content) {
  if (trim_white_space(content) == "*") return PathWildcard();
  if (const auto index = read_integer(content)) return *index;
  return Text(trim_quotes(trim_quotes(content, '"'), '\''));
}

PathStep read_array_step(const JsonValue& element) {
  if (element.kind() == JsonValue::String) return element.string();
  if (element.kind() != JsonValue::Number) throw invalid_value("path segments must be strings or integers");
  const auto index = element.integer<int64_t>();
  if (!index) throw invalid_value("path index out of range");
  return *index;
}

// The elements of a JSON array operand.
JsonArray read_array(const Value& operand, const char* otherwise, const CancelFlag* cancel) {
  JsonValue document = parse_json_operand(operand, cancel);
  if (document.kind() != JsonValue::Array) throw invalid_value(otherwise);
  return std::move(document.array());
}

std::optional<JsonPart> take_step(const JsonPart& part, const PathStep& step, const CancelFlag* cancel) {
  if (const auto* index = std::get_if<int64_t>(&step)) return part.element(*index, cancel);
  const auto* key = std::get_if<Text>(&step);
  if (key == nullptr) return std::nullopt;
  if (part.kind() != JsonValue::Array) return part.member(*key, cancel);
  const auto index = read_integer(*key);
  return index ? part.element(*index, cancel) : std::nullopt;
}

}  // namespace

JsonPath read_path_operand(const Value& operand, const CancelFlag* cancel) {
  if (operand.tag() == ValueTag::Integer) return {operand.as_integer()};
  if (operand.tag() == ValueTag::Text) {
    const std::string_view text = operand.as_text();
    if (text.starts_with('$')) return parse_simple_json_path(text, cancel);
    if (text.size() >= 2 && text.front() == '{' && text.back() == '}')
      return read_brace_list(text.substr(1, text.size() - 2), cancel);
    return {operand.as_text()};
  }
  if (!holds_json(operand)) throw type_mismatch("TEXT or path array", operand);
  JsonPath path;
  for (const JsonValue& element : read_array(operand, "path must be a JSON array", cancel))
    path.push_back(read_array_step(element));
  return path;
}

JsonPath parse_simple_json_path(std::string_view text, const CancelFlag* cancel) {
  text = trim_white_space(text);
  JsonPath path;
  CancelTicker ticker(cancel);
  while (!text.empty()) {
    ticker.tick();
    const char first = text.front();
    text.remove_prefix(1);
    if (first == '.') {
      const size_t length = std::min(text.find_first_of(".["), text.size());
      if (length > 0) path.push_back(Text(text.substr(0, length)));
      text.remove_prefix(length);
    } else if (first == '[') {
      const size_t length = text.find(']');
      if (length == std::string_view::npos) throw invalid_value("unterminated index");
      path.push_back(read_bracket(text.substr(0, length)));
      text.remove_prefix(length + 1);
    }
  }
  return path;
}

std::optional<size_t> find_array_position(const JsonArray& elements, int64_t index) noexcept {
  const auto size = static_cast<int64_t>(elements.size());
  if (index < 0) index += size;
  if (index < 0 || index >= size) return std::nullopt;
  return index;
}

std::optional<JsonPart> walk_json_path(JsonPart part, std::span<const PathStep> path,
                                       const CancelFlag* cancel) {
  for (const PathStep& step : path) {
    const auto next = take_step(part, step, cancel);
    if (!next) return std::nullopt;
    part = *next;
  }
  return part;
}

JsonValue* walk_json_path_parent(JsonValue& document, std::span<const PathStep> path) {
  JsonValue* node = &document;
  for (const PathStep& step : path) {
    const auto* key = std::get_if<Text>(&step);
    const auto* index = std::get_if<int64_t>(&step);
    if (key != nullptr && node->kind() == JsonValue::Object) {
      node = node->object().find(*key);
    } else if (index != nullptr && node->kind() == JsonValue::Array) {
      const auto position = find_array_position(node->array(), *index);
      node = position ? &node->array()[*position] : nullptr;
    } else {
      node = nullptr;
    }
    if (node == nullptr) return nullptr;
  }
  return node;
}

std::vector<Text> read_key_list_operand(const Value& operand, const CancelFlag* cancel) {
  if (operand.tag() == ValueTag::Text) return {operand.as_text()};
  if (!holds_json(operand)) throw type_mismatch("TEXT array or JSON array", operand);
  std::vector<Text> keys;
  for (const JsonValue& element : read_array(operand, "expected JSON text array", cancel)) {
    if (element.kind() != JsonValue::String) throw invalid_value("array elements must be strings");
    keys.push_back(element.string());
  }
  return keys;
}

const Text& read_path_text(const Value& operand) {
  if (operand.tag() != ValueTag::Text && operand.tag() != ValueTag::Json)
    throw type_mismatch("TEXT path", operand);
  return operand.as_text();
}

}  // namespace vorlane
