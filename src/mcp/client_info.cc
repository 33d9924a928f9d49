#include "mcp/client_info.h"

#include <algorithm>

#include "base/ascii.h"
#include "json/members.h"
#include "mcp/rpc.h"

namespace vorlane {
namespace {

using Test = bool (*)(const JsonValue& value);

bool is_absent_or_passes(const JsonValue& object, std::string_view key, Test test) {
  const JsonValue* member = object.find(key);
  return member == nullptr || test(*member);
}

bool is_string(const JsonValue& value) { return value.kind() == JsonValue::String; }
bool is_object(const JsonValue& value) { return value.kind() == JsonValue::Object; }

bool is_one_of(const JsonValue& value, std::initializer_list<std::string_view> names) {
  return is_string(value) && std::ranges::find(names, value.string().view()) != names.end();
}

template <Test test>
bool is_list_of(const JsonValue& value) {
  return value.kind() == JsonValue::Array && std::ranges::all_of(value.array(), test);
}

// An object in which those of these members that are there are of that kind.
bool is_object_with(const JsonValue& value, JsonValue::Kind kind,
                    std::initializer_list<std::string_view> keys) {
  return is_object(value) &&
         std::ranges::all_of(keys, [&](std::string_view key) { return is_absent_or(value, key, kind); });
}

bool is_theme(const JsonValue& value) { return is_one_of(value, {"dark", "light"}); }

bool is_icon(const JsonValue& icon) {
  return find_string(icon, "src") && is_absent_or(icon, "mimeType", JsonValue::String) &&
         is_absent_or_passes(icon, "sizes", is_list_of<is_string>) &&
         is_absent_or_passes(icon, "theme", is_theme);
}

// Letters and digits of ASCII, with these marks allowed between them.
bool is_word(std::string_view text, std::string_view marks) {
  const auto is_plain = [](char c) { return is_ascii_letter(c) || is_ascii_digit(c); };
  return !text.empty() && is_plain(text.front()) && is_plain(text.back()) &&
         std::ranges::all_of(text, [&](char c) { return is_plain(c) || marks.find(c) != marks.npos; });
}

bool is_dotted_prefix(std::string_view prefix) {
  for (;;) {
    const std::string_view label = prefix.substr(0, prefix.find('.'));
    if (!is_word(label, "-") || !is_ascii_letter(label.front())) return false;
    if (label.size() == prefix.size()) return true;
    prefix.remove_prefix(label.size() + 1);
  }
}

// As in "com.example/my_extension".
bool is_extension_id(std::string_view id) {
  const size_t slash = id.find('/');
  return slash != id.npos && is_dotted_prefix(id.substr(0, slash)) && is_word(id.substr(slash + 1), "-_.");
}

bool is_sampling(const JsonValue& value) {
  return is_object_with(value, JsonValue::Object, {"context", "tools"});
}

bool is_elicitation(const JsonValue& value) {
  return is_object_with(value, JsonValue::Object, {"form", "url"});
}

bool is_object_of_objects(const JsonValue& value) {
  return is_object(value) && std::ranges::all_of(value.object(), is_object, &JsonMember::value);
}

bool is_extensions(const JsonValue& value) {
  return is_object_of_objects(value) &&
         std::ranges::all_of(value.object(), is_extension_id, &JsonMember::key);
}

}  // namespace

bool validate_client_info(const JsonValue& info) {
  return is_object_with(info, JsonValue::String, {"title", "description", "websiteUrl"}) &&
         find_string(info, "name") && find_string(info, "version") &&
         is_absent_or_passes(info, "icons", is_list_of<is_icon>);
}

bool validate_client_capabilities(const JsonValue& capabilities) {
  return is_object_with(capabilities, JsonValue::Object, {"roots"}) &&
         is_absent_or_passes(capabilities, "sampling", is_sampling) &&
         is_absent_or_passes(capabilities, "elicitation", is_elicitation) &&
         is_absent_or_passes(capabilities, "experimental", is_object_of_objects) &&
         is_absent_or_passes(capabilities, "extensions", is_extensions);
}

bool valid_log_level(const JsonValue& level) {
  return is_one_of(level, {"debug", "info", "notice", "warning", "error", "critical", "alert", "emergency"});
}

}  // namespace vorlane
