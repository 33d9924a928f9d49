#include "json/error.h"

#include <fmt/format.h>

#include <algorithm>

namespace vorlane {

std::string JsonError::message() const {
  return fmt::format("{} at line {} column {}", reason, line, column);
}

JsonError locate_json_error(std::string_view text, size_t offset, std::string_view reason) {
  const std::string_view before = text.substr(0, offset);
  const size_t line_begin = before.rfind('\n') + 1;  // 0 on the first line
  const size_t column = offset - line_begin + (offset < text.size());
  return {reason, 1 + static_cast<size_t>(std::count(before.begin(), before.end(), '\n')), column};
}

}  // namespace vorlane
