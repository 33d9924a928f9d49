#include "sql/parser/parser.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "base/utf8.h"
#include "sql/parser/render.h"
#include "sql/tree/walk.h"

namespace vorlane {
namespace {

// Longer names and numbers do not help whoever reads the message.
constexpr size_t kMaxQuotedToken = 60;

std::string describe(const Token& token, std::string_view text) {
  switch (token.kind) {
    case Token::End:
      return "the end of the text";
    case Token::Text:
    case Token::DollarText:
    case Token::OtherLiteral:
      return "a string";
    default:
      return text.size() <= kMaxQuotedToken ? std::string(text) : "a long word";
  }
}

std::string place_of(std::string_view sql, size_t offset) {
  const std::string_view before = sql.substr(0, offset);
  const size_t line_begin = before.rfind('\n') + 1;  // 0 when there is none
  return fmt::format("line {}, column {}", std::count(before.begin(), before.end(), '\n') + 1,
                     count_scalars(before.substr(line_begin)) + 1);
}

std::string describe_invalid(char first) {
  if (first == '/') return "a comment without an end";
  if (std::string_view("'\"`$ENXBUenxbu").find(first) != std::string_view::npos)
    return "a quote without an end";
  return "a character that has no meaning";
}

[[noreturn]] void throw_parser_error(std::string_view message) {
  throw SqlError(SqlError::Parse, fmt::format("sql parser error: {}", message));
}

}  // namespace

std::string Parser::take_name() {
  if (!at_name()) fail("a name");
  const Token& token = take();
  return token.kind == Token::Word ? std::string(text_of(token)) : unquote(text_of(token));
}

std::string Parser::take_object_name() {
  std::string name = take_name();
  while (accept('.')) name += '.' + take_name();
  return name;
}

Text Parser::take_text() {
  const std::string_view quoted = text_of(take());
  const std::string_view content = quoted.substr(1, quoted.size() - 2);
  return content.find(quoted.front()) == std::string_view::npos ? Text(content) : Text(unquote(quoted));
}

void Parser::skip_token() {
  if (at('(') || at('[') || at('{')) return skip_group();
  if (next().kind == Token::End || next().kind == Token::Invalid) fail("the rest of the statement");
  if (take().keyword() != Keyword::None) mark_keyword();
}

void Parser::skip_group() {
  size_t depth = 0;
  do {
    if (at('(') || at('[') || at('{'))
      ++depth;
    else if (depth == 0)
      fail("an opening bracket");
    else if (at(')') || at(']') || at('}'))
      --depth;
    else if (next().kind == Token::End || next().kind == Token::Invalid)
      fail("a closing bracket");
    if (take().keyword() != Keyword::None) mark_keyword();
  } while (depth > 0);
}

void Parser::skip_statement() {
  while (next().kind != Token::End && !at(';')) skip_token();
}

std::string Parser::describe_failure(std::string_view expected) const {
  const Token& token = next();
  const std::string place = place_of(sql_, token.offset);
  if (token.kind == Token::Invalid)
    return fmt::format("{} at {}", describe_invalid(sql_[token.offset]), place);
  return fmt::format("expected {}, found {} at {}", expected, describe(token, text_of(token)), place);
}

void Parser::fail(std::string_view expected) const { throw_parser_error(describe_failure(expected)); }

void Parser::fail_reserved(std::string_view expected) const {
  throw_parser_error(
      fmt::format("{}; as a name it needs quotes: \"{}\"", describe_failure(expected), next_text()));
}

void Parser::fail_expecting(const std::vector<std::string>& parts) const {
  fail(fmt::format("{}", fmt::join(parts, " ")));
}

void Parser::fail_too_deep() { throw_parser_error("recursion limit exceeded"); }

Expr Parser::copy(const Expr& expr) {
  if (any_expr(expr, [this](const Expr&) { return ++copied_nodes_ > kMaxCopiedNodes; }))
    throw_parser_error("the statement repeats too much of itself");
  return expr;
}

std::string Parser::name_of(SymbolCode symbol) {
  std::string text;
  for (; symbol != 0; symbol >>= 8) text.insert(text.begin(), static_cast<char>(symbol & 0xFF));
  return text;
}

std::string Parser::rendering(size_t begin, size_t end) const {
  return render_tokens(sql_, std::span(tokens_).subspan(begin, end - begin));
}

}  // namespace vorlane
