#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace vorlane {

// Why and where a text is no path.
struct JsonPathParseError {
  std::string message;
  size_t position;  // in bytes, from 0

  std::string to_string() const;
};

// The error of a text that stops making sense at an offset. It quotes the word or number that stands there.
JsonPathParseError path_syntax_error(std::string_view text, size_t offset);

}  // namespace vorlane
