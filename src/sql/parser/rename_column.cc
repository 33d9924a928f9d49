#include "sql/parser/rename_column.h"

#include <algorithm>

#include "base/ascii.h"
#include "sql/parser/parse_expr.h"

namespace vorlane {
namespace {

// A name that reads back as itself wherever a column may stand.
std::string quoted(std::string_view name) {
  std::string text = "\"";
  for (const char c : name) text.append(c == '"' ? 2 : 1, c);
  return text += '"';
}

bool is_plain(std::string_view name) {
  return !name.empty() && !is_ascii_digit(name.front()) && find_keyword(name) == Keyword::None &&
         std::ranges::all_of(name,
                             [](char c) { return is_ascii_letter(c) || is_ascii_digit(c) || c == '_'; });
}

}  // namespace

std::string rename_column(std::string_view expression, std::string_view old_name, std::string_view new_name) {
  Parser parser(expression, Parser::OneStatement);
  parse_expr(parser);
  const std::string replacement = is_plain(new_name) ? std::string(new_name) : quoted(new_name);

  std::string renamed;
  size_t copied = 0;
  for (size_t i = 0; i < parser.position(); ++i) {
    const Token& token = parser.token_at(i);
    if ((token.marks & Token::kColumn) == 0) continue;
    const std::string_view text = parser.text_of(token);
    if (!equals_ignore_case(token.kind == Token::QuotedName ? unquote(text) : text, old_name)) continue;
    renamed.append(expression, copied, token.offset - copied).append(replacement);
    copied = token.offset + token.length;
  }
  return renamed.append(expression.substr(copied));
}

}  // namespace vorlane
