#include "cli/editor/sql_helper.h"

#include <unicode/uchar.h>

#include <algorithm>

#include "base/ascii.h"
#include "base/utf8.h"
#include "cli/editor/paint.h"

namespace vorlane {
namespace {

// The common ones, in the order in which they are offered.
constexpr std::string_view kSqlKeywords[] = {
    "SELECT",  "FROM",   "WHERE",    "INSERT", "INTO",     "VALUES",  "UPDATE",   "SET",    "DELETE",
    "CREATE",  "TABLE",  "DROP",     "ALTER",  "INDEX",    "PRIMARY", "KEY",      "NOT",    "NULL",
    "INTEGER", "TEXT",   "REAL",     "BLOB",   "BOOLEAN",  "AND",     "OR",       "IN",     "EXISTS",
    "BETWEEN", "LIKE",   "IS",       "ORDER",  "BY",       "ASC",     "DESC",     "LIMIT",  "OFFSET",
    "GROUP",   "HAVING", "DISTINCT", "AS",     "ON",       "JOIN",    "INNER",    "LEFT",   "RIGHT",
    "CROSS",   "OUTER",  "BEGIN",    "COMMIT", "ROLLBACK", "COUNT",   "SUM",      "AVG",    "MIN",
    "MAX",     "CASE",   "WHEN",     "THEN",   "ELSE",     "END",     "COALESCE", "NULLIF", "CAST",
    "EXPLAIN", "TRUE",   "FALSE",    "IF",     "UNIQUE"};

bool begins_word(char32_t scalar) { return scalar == '_' || u_isUAlphabetic(static_cast<UChar32>(scalar)); }

size_t leading_word_length(std::string_view text) {
  size_t length = 0;
  while (length < text.size()) {
    const Scalar next = decode_scalar(text.substr(length));
    if (!is_word_character(next.value)) break;
    length += next.length;
  }
  return length;
}

std::string_view trailing_word(std::string_view text) {
  for (;;) {
    const size_t length = leading_word_length(text);
    if (length == text.size()) return text;
    text.remove_prefix(length + decode_scalar(text.substr(length)).length);
  }
}

struct Piece {
  size_t length;
  Paint paint = {};
};

Piece first_piece(std::string_view text) {
  if (text[0] == '\'') return {std::min(text.find('\'', 1), text.size() - 1) + 1, kStringPaint};
  if (is_ascii_digit(text[0]))
    return {std::min(text.find_first_not_of("0123456789."), text.size()), kNumberPaint};
  const Scalar first = decode_scalar(text);
  if (!begins_word(first.value)) return {first.length};
  const std::string_view word = text.substr(0, leading_word_length(text));
  const auto is_word = [&](std::string_view keyword) { return equals_ignore_case(keyword, word); };
  return {word.size(), std::ranges::any_of(kSqlKeywords, is_word) ? kKeywordPaint : Paint()};
}

}  // namespace

bool is_word_character(char32_t scalar) noexcept {
  return begins_word(scalar) || (U_GET_GC_MASK(static_cast<UChar32>(scalar)) & U_GC_N_MASK) != 0;
}

Completions SqlHelper::complete(std::string_view line, size_t cursor) const {
  const std::string_view typed =
      line.starts_with('.') ? line.substr(0, cursor) : trailing_word(line.substr(0, cursor));
  Completions found = {cursor - typed.size()};
  const auto offer = [&](const auto& words) {
    for (const std::string_view word : words)
      if (starts_with_ignore_case(word, typed)) found.candidates.emplace_back(word);
  };
  if (line.starts_with('.')) {
    offer(commands);
  } else if (!typed.empty()) {
    offer(kSqlKeywords);
    if (typed[0] != to_ascii_upper(typed[0]))
      for (std::string& keyword : found.candidates) keyword = ascii_lower(keyword);
    offer(tables);
    offer(columns);
  }
  return found;
}

std::string highlight(std::string_view line) {
  if (line.starts_with('.')) return kCommandPaint.apply(line);
  std::string painted;
  while (!line.empty()) {
    const Piece piece = first_piece(line);
    painted += piece.paint.apply(line.substr(0, piece.length));
    line.remove_prefix(piece.length);
  }
  return painted;
}

}  // namespace vorlane
