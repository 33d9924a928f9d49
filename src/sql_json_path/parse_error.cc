#include "sql_json_path/parse_error.h"

#include <fmt/format.h>

#include "base/ascii.h"
#include "sql_json_path/scanner.h"

namespace vorlane {
namespace {

size_t find_word_end(std::string_view text, size_t begin) {
  size_t end = begin;
  while (end < text.size() && is_in_path_word(text[end])) ++end;
  return end;
}

// A number may be malformed: "1e" and "1.2.3" are one each.
size_t find_number_end(std::string_view text, size_t begin) {
  const auto is_exponent_sign = [&](size_t i) {
    return (text[i] == '+' || text[i] == '-') && i > begin && to_ascii_lower(text[i - 1]) == 'e';
  };
  const auto is_in_number = [&](size_t i) {
    return is_ascii_letter(text[i]) || is_ascii_digit(text[i]) || text[i] == '.' || text[i] == '_';
  };
  size_t end = begin;
  while (end < text.size() && (is_in_number(end) || is_exponent_sign(end))) ++end;
  return end;
}

std::string_view token_at(std::string_view text, size_t offset) {
  const auto from = [&](size_t begin, size_t end) { return text.substr(begin, end - begin); };
  if (text[offset] == '.' && offset > 0 && is_ascii_digit(text[offset - 1])) {
    size_t begin = offset;
    while (begin > 0 && (is_ascii_digit(text[begin - 1]) || text[begin - 1] == '_')) --begin;
    return from(begin, find_number_end(text, offset));
  }
  if (is_ascii_digit(text[offset])) return from(offset, find_number_end(text, offset));
  if (!is_in_path_word(text[offset])) return text.substr(offset, 1);
  return from(offset, find_word_end(text, offset));
}

}  // namespace

std::string JsonPathParseError::to_string() const {
  return fmt::format("at position {}, {}", position, message);
}

JsonPathParseError path_syntax_error(std::string_view text, size_t offset) {
  if (offset >= text.size()) return {"syntax error at end of jsonpath input", offset};
  return {fmt::format("syntax error at or near \"{}\" of jsonpath input", token_at(text, offset)), offset};
}

}  // namespace vorlane
