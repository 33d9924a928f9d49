#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace vorlane {

// Why and where a text is no JSON. Each layer puts the message into an error of its own.
struct JsonError {
  std::string_view reason;  // such as "expected value"; a constant
  size_t line;
  size_t column;  // in bytes, from 1; 0 when the text ended before the line's first byte

  std::string message() const;
};

// The error of the byte at `offset`; at the end of the text, of its last byte.
JsonError locate_json_error(std::string_view text, size_t offset, std::string_view reason);

}  // namespace vorlane
