#include "sql_json_path/scanner.h"

#include <charconv>

#include "sql_json_path/numeric.h"

namespace vorlane {

void PathScanner::skip_space() noexcept {
  while (!at_end() && std::string_view(" \t\n\r").find(peek()) != std::string_view::npos) ++offset_;
}

bool PathScanner::take(std::string_view token) noexcept {
  if (!text_.substr(offset_).starts_with(token)) return false;
  offset_ += token.size();
  return true;
}

bool PathScanner::take_word(std::string_view word) noexcept {
  if (!starts_with_ignore_case(text_.substr(offset_), word)) return false;
  offset_ += word.size();
  return true;
}

std::optional<Text> PathScanner::take_identifier() {
  const size_t start = offset_;
  while (!at_end() && is_in_path_word(peek())) ++offset_;
  if (offset_ == start) return std::nullopt;
  return Text(since(start));
}

std::optional<Text> PathScanner::take_string() {
  constexpr std::string_view kLetters = "\"\\/bfnrt";
  constexpr std::string_view kMeanings = "\"\\/\b\f\n\r\t";
  const size_t start = offset_;
  if (!take("\"")) return std::nullopt;
  std::string content;
  while (static_cast<unsigned char>(peek()) >= 0x20) {
    const char next = peek();
    ++offset_;
    if (next == '"') return Text(content);
    if (next != '\\') {
      content += next;
      continue;
    }
    const size_t letter = at_end() ? std::string_view::npos : kLetters.find(peek());
    if (letter == std::string_view::npos) break;
    content += kMeanings[letter];
    ++offset_;
  }
  offset_ = start;
  return std::nullopt;
}

std::optional<Text> PathScanner::take_number() {
  const size_t start = offset_;
  if (skip_number())
    if (const auto value = parse_exact_numeric(since(start)))
      return Text(render_exact_numeric(*value, value->scale));
  offset_ = start;
  return std::nullopt;
}

std::optional<int64_t> PathScanner::take_integer() {
  const size_t start = offset_;
  if (!skip_integer()) return std::nullopt;
  return parse_integer_literal(since(start))->value;
}

std::optional<int64_t> PathScanner::take_signed_integer() {
  const size_t start = offset_;
  const bool negative = take("-");
  if (!negative) take("+");
  skip_space();
  const size_t digits = offset_;
  if (skip_integer()) return parse_integer_literal((negative ? "-" : "") + std::string(since(digits)))->value;
  offset_ = start;
  return std::nullopt;
}

std::optional<uint32_t> PathScanner::take_depth() noexcept {
  uint32_t depth = 0;
  const char* begin = text_.data() + offset_;
  const auto [end, error] = std::from_chars(begin, text_.data() + text_.size(), depth);
  if (error != std::errc()) return std::nullopt;
  offset_ += end - begin;
  return depth;
}

bool PathScanner::take_digits(int base) noexcept { return skip_digits(text_, offset_, base) > 0; }

bool PathScanner::skip_integer() noexcept {
  const int base = integer_base(text_.substr(offset_));
  if (base == 10) return take("0") || take_digits(10);
  offset_ += 2;
  if (take_digits(base)) return true;
  offset_ -= 2;
  return false;
}

// May stop in the middle of what is no number.
bool PathScanner::skip_number() noexcept {
  if (integer_base(text_.substr(offset_)) != 10) return skip_integer();
  const bool has_whole = skip_integer();
  if (!has_whole && !(peek() == '.' && is_ascii_digit(peek(1)))) return false;
  if (take(".")) take_digits(10);
  if (!take("e") && !take("E")) return true;
  if (!take("+")) take("-");
  return take_digits(10);
}

}  // namespace vorlane
