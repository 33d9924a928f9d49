#include "sql/parser/rename_column.h"

#include <algorithm>

#include "base/ascii.h"
#include "sql/parser/parse_expr.h"
#include "sql/parser/quote_sql.h"

namespace vorlane {
namespace {

// A name that reads back as itself wherever a column may stand.
bool is_plain(std::string_view name) {
  return !name.empty() && !is_ascii_digit(name.front()) && find_keyword(name) == Keyword::None &&
         std::ranges::all_of(name,
                             [](char c) { return is_ascii_letter(c) || is_ascii_digit(c) || c == '_'; });
}

bool is_name(std::string_view sql, const Token& token, std::string_view name) {
  const std::string_view text = sql.substr(token.offset, token.length);
  if (token.kind == Token::QuotedName) return equals_ignore_case(unquote(text), name);
  return token.kind == Token::Word && equals_ignore_case(text, name);
}

// Of the tokens that name columns, those with the old name get the new one.
std::string replace_name(std::string_view sql, std::span<const Token> columns, std::string_view old_name,
                         std::string_view new_name) {
  const std::string replacement = is_plain(new_name) ? std::string(new_name) : quote_sql(new_name, '"');
  std::string renamed;
  size_t copied = 0;
  for (const Token& token : columns) {
    if (!is_name(sql, token, old_name)) continue;
    renamed.append(sql, copied, token.offset - copied).append(replacement);
    copied = token.offset + token.length;
  }
  return renamed.append(sql.substr(copied));
}

}  // namespace

std::string rename_column(std::string_view expression, std::string_view old_name, std::string_view new_name) {
  Parser parser(expression, Parser::OneStatement);
  parse_expr(parser);
  std::vector<Token> columns;
  for (size_t i = 0; i < parser.position(); ++i)
    if (const Token& token = parser.token_at(i); (token.marks & Token::kColumn) != 0)
      columns.push_back(token);
  return replace_name(expression, columns, old_name, new_name);
}

std::string rename_trigger_column(std::string_view sql, std::string_view old_name,
                                  std::string_view new_name) {
  const std::vector<Token> tokens = tokenize(sql);
  std::vector<Token> columns;
  for (size_t i = 2; i < tokens.size(); ++i)
    if (tokens[i - 1].symbol() == '.' &&
        (is_name(sql, tokens[i - 2], "old") || is_name(sql, tokens[i - 2], "new")))
      columns.push_back(tokens[i]);
  return replace_name(sql, columns, old_name, new_name);
}

}  // namespace vorlane
