#include "mcp/tools/arguments.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <cmath>

#include "base/parse_float.h"
#include "base/quote.h"
#include "base/utf8.h"
#include "json/number.h"
#include "mcp/rpc.h"
#include "mcp/tool.h"

namespace vorlane {
namespace {

bool is_written_as_integer(std::string_view number) { return number.find_first_of(".eE") == number.npos; }

std::string describe_number(std::string_view number) {
  if (is_written_as_integer(number)) return fmt::format("integer `{}`", number);
  const double value = *parse_decimal_float(number);
  return fmt::format("floating point `{}`", std::isfinite(value) ? json_float_text(value) : number);
}

std::string describe(const JsonValue& value) {
  switch (value.kind()) {
    case JsonValue::Null:
      return "null";
    case JsonValue::Bool:
      return fmt::format("boolean `{}`", value.boolean());
    case JsonValue::Number:
      return describe_number(value.number());
    case JsonValue::String:
      return "string " + debug_quote(value.string());
    case JsonValue::Array:
      return "sequence";
    case JsonValue::Object:
      break;
  }
  return "map";
}

void expect(const JsonValue& value, JsonValue::Kind kind, std::string_view expected) {
  if (value.kind() != kind) refuse_type(value, expected);
}

int64_t read_integer(const JsonValue& value, const char* refusal) {
  expect(value, JsonValue::Number, "a JSON number");
  const std::optional<int64_t> integer = safe_integer(value);
  require_argument(integer.has_value(), refusal);
  return *integer;
}

}  // namespace

void refuse_arguments(const std::string& message) {
  throw McpToolError(McpToolError::InvalidArguments, message);
}

void refuse_type(const JsonValue& found, std::string_view expected) {
  refuse_arguments(fmt::format("invalid type: {}, expected {}", describe(found), expected));
}

void require_not_blank(std::string_view name, std::string_view text) {
  if (trim_white_space(text).empty()) refuse_arguments(fmt::format("{} must not be empty", name));
}

void require_between_1_and(uint32_t most, std::string_view name, uint32_t count) {
  if (count < 1 || count > most) refuse_arguments(fmt::format("{} must be between 1 and {}", name, most));
}

void require_at_most(uint32_t most, std::string_view name, uint32_t count) {
  if (count > most) refuse_arguments(fmt::format("{} must be at most {}", name, most));
}

void require_atom_ids(std::span<const int64_t> ids, size_t most) {
  require_argument(!ids.empty(), "ids must not be empty");
  if (ids.size() > most) refuse_arguments(fmt::format("ids must contain at most {} entries", most));
  require_argument(std::ranges::min(ids) >= 1, "atom ids must be positive integers");
}

void validate_atom_id_list(std::span<const int64_t> ids) {
  require_atom_ids(ids, kMaxAtomIds);
  require_argument(!has_duplicates(ids), "atom ids must not contain duplicates");
}

std::string list_of_names(std::span<const std::string_view> names) {
  if (names.size() <= 2) return fmt::format("`{}`", fmt::join(names, "` or `"));
  return fmt::format("one of `{}`", fmt::join(names, "`, `"));
}

void read_argument(const JsonValue& value, bool& into) {
  expect(value, JsonValue::Bool, "a boolean");
  into = value.boolean();
}

void read_argument(const JsonValue& value, int64_t& into) {
  into = read_integer(value, "expected an integer");
}

void read_argument(const JsonValue& value, std::optional<int64_t>& into) {
  if (!value.is_null()) into = read_integer(value, "expected an integer or null");
}

void read_argument(const JsonValue& value, uint32_t& into) {
  int64_t integer;
  read_argument(value, integer);
  require_argument(integer >= 0 && integer <= UINT32_MAX, "integer is out of u32 range");
  into = static_cast<uint32_t>(integer);
}

// A fraction stands for the double that the client had, and that is what is rounded.
void read_argument(const JsonValue& value, float& into) {
  expect(value, JsonValue::Number, "f32");
  const std::string_view number = value.number();
  into = is_written_as_integer(number) ? *parse_decimal_float<float>(number)
                                       : static_cast<float>(*parse_decimal_float<double>(number));
}

void read_argument(const JsonValue& value, Text& into) {
  expect(value, JsonValue::String, "a string");
  into = value.string();
}

void read_argument(const JsonValue& value, JsonObject& into) {
  expect(value, JsonValue::Object, "a map");
  into = value.object();
}

void read_argument(const JsonValue& value, JsonValue& into) { into = value; }

void McpRecordShape::take_members(const JsonObject& members, const Take& take) const {
  for (const JsonMember& member : members) {
    const auto field = std::ranges::find(fields_, member.key.view());
    if (field == fields_.end()) refuse_unknown(member.key);
    take(field - fields_.begin(), member.value);
  }
  for (const std::string_view name : required_)
    if (!members.find(name)) refuse_arguments(fmt::format("missing field `{}`", name));
}

void McpRecordShape::take_nested(const JsonValue& value, const Take& take) const {
  if (value.kind() == JsonValue::Object) return take_members(value.object(), take);
  if (value.kind() == JsonValue::Array && form_ == McpRecordForm::Short)
    return take_elements(value.array(), take);
  refuse_type(value, fmt::format("struct {}", name_));
}

void McpRecordShape::take_elements(const JsonArray& elements, const Take& take) const {
  for (size_t i = 0; i < std::min(elements.size(), fields_.size()); ++i) take(i, elements[i]);
  if (elements.size() < fields_.size())
    refuse_arguments(fmt::format("invalid length {}, expected struct {} with {} elements", elements.size(),
                                 name_, fields_.size()));
  if (elements.size() > fields_.size())
    refuse_arguments(fmt::format("invalid length {}, expected fewer elements in array", elements.size()));
}

void McpRecordShape::refuse_unknown(std::string_view name) const {
  const std::string unknown = fmt::format("unknown field `{}`", name);
  if (form_ == McpRecordForm::Long) refuse_arguments(unknown);
  if (fields_.empty()) refuse_arguments(unknown + ", there are no fields");
  refuse_arguments(unknown + ", expected " + list_of_names(fields_));
}

}  // namespace vorlane
