#pragma once

#include <cstdlib>
#include <optional>
#include <string>
#include <string_view>

#include "base/utf8.h"

namespace vorlane {

// Nothing when the variable is not set or no UTF-8. The view lasts until the environment changes.
inline std::optional<std::string_view> find_variable(const std::string& name) {
  const char* value = name.find('\0') == std::string::npos ? std::getenv(name.c_str()) : nullptr;
  if (value == nullptr || !is_utf8(value)) return std::nullopt;
  return value;
}

}  // namespace vorlane
