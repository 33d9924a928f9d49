#pragma once

#include <algorithm>
#include <string_view>

#include "json/value.h"

namespace vorlane {

// JSON can hold U+0000 in its strings and keys, JSONB cannot.

inline bool has_nul(std::string_view text) { return text.find('\0') != std::string_view::npos; }

inline bool has_nul(const JsonValue& value) {
  switch (value.kind()) {
    case JsonValue::String:
      return has_nul(value.string().view());
    case JsonValue::Array:
      return std::any_of(value.array().begin(), value.array().end(),
                         [](const JsonValue& element) { return has_nul(element); });
    case JsonValue::Object:
      return std::any_of(value.object().begin(), value.object().end(), [](const JsonMember& member) {
        return has_nul(member.key.view()) || has_nul(member.value);
      });
    default:
      return false;
  }
}

}  // namespace vorlane
