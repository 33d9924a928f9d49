#include "sql/parser/quote_sql.h"

#include <algorithm>

#include "sql/parser/dialect.h"
#include "sql/parser/lexer.h"

namespace vorlane {
namespace {

using K = Keyword;

// Beside those that the dialect refuses as names: these mean something else where a name may stand.
constexpr Keyword kAmbiguous[] = {
    K::Case,  K::Concurrently, K::Constraint, K::CurrentDate,    K::CurrentTime, K::CurrentTimestamp,
    K::False, K::Lateral,      K::Localtime,  K::Localtimestamp, K::Not,         K::Null,
    K::On,    K::True,         K::With};

bool needs_quotes(Keyword keyword) {
  return begins_no_expression(keyword) || is_no_table_name(keyword) ||
         std::ranges::count(kAmbiguous, keyword) > 0;
}

}  // namespace

std::string quote_sql(std::string_view text, char quote) {
  std::string quoted;
  quoted.reserve(text.size() + 2);
  quoted += quote;
  for (size_t at = text.find(quote); at != std::string_view::npos; at = text.find(quote)) {
    quoted.append(text.substr(0, at + 1)) += quote;
    text.remove_prefix(at + 1);
  }
  quoted.append(text) += quote;
  return quoted;
}

std::string quote_name(std::string_view name) {
  bool stands_bare = false;
  scan_tokens(name, [&](const Token& token) {
    if (token.kind == Token::Word && token.length == name.size())
      stands_bare = !needs_quotes(token.keyword());
  });
  return stands_bare ? std::string(name) : quote_sql(name, '"');
}

}  // namespace vorlane
