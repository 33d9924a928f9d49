#include "sql/parser/render.h"

#include "base/ascii.h"

namespace vorlane {
namespace {

bool ends_without_space(SymbolCode symbol) {
  return symbol == '(' || symbol == '[' || symbol == '.' || symbol == "::"_symbol;
}

bool begins_without_space(SymbolCode symbol) {
  return symbol == ',' || symbol == ';' || symbol == ')' || symbol == ']' || symbol == '[' || symbol == '.' ||
         symbol == "::"_symbol;
}

}  // namespace

std::string render_tokens(std::string_view sql, std::span<const Token> tokens) {
  std::string text;
  SymbolCode last = '(';
  for (const Token& token : tokens) {
    const bool attached = (token.marks & Token::kAttached) != 0;
    if (!attached && !ends_without_space(last) && !begins_without_space(token.symbol())) text += ' ';
    const std::string_view written = sql.substr(token.offset, token.length);
    if ((token.marks & Token::kKeyword) != 0)
      text += ascii_upper(written);
    else
      text += written;
    last = token.symbol();
  }
  return text;
}

}  // namespace vorlane
