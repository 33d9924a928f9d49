#include "sql/connection/show.h"

#include <fmt/format.h>

#include "base/ascii.h"
#include "base/utf8.h"
#include "sql/parser/parser.h"
#include "sql/parser/quote_sql.h"

namespace vorlane {
namespace {

bool accept_word(Parser& parser, std::string_view word) {
  if (!equals_ignore_case(parser.next_text(), word)) return false;
  parser.take();
  return true;
}

std::optional<std::string> find_triggers_query(Parser& parser) {
  std::string where;
  if (parser.accept(Keyword::On)) {
    if (!parser.at_name()) return std::nullopt;
    where = fmt::format(" WHERE LOWER(event_object_table) = LOWER({})",
                        quote_sql(parser.take_object_name(), '\''));
  }
  return fmt::format(
      "SELECT trigger_name, event_object_table AS table_name, action_timing, event_manipulation, "
      "action_orientation, action_statement FROM information_schema.triggers{} ORDER BY trigger_name",
      where);
}

std::optional<std::string> find_query(Parser& parser) {
  parser.accept(Keyword::Show);
  if (accept_word(parser, "triggers")) return find_triggers_query(parser);
  if (parser.accept(Keyword::Materialized) && accept_word(parser, "views"))
    return "SELECT matviewname, ispopulated, hasindexes, definition FROM pg_matviews ORDER BY matviewname";
  return std::nullopt;
}

}  // namespace

std::optional<std::string> find_show_query(std::string_view sql) {
  // Every statement comes by here, and nearly all begin with another word.
  const std::string_view text = trim_white_space(sql);
  if (!starts_with_ignore_case(text, "show")) return std::nullopt;
  Parser parser(text, Parser::OneStatement);
  std::optional<std::string> query = find_query(parser);
  while (parser.accept(';')) continue;
  return parser.next().kind == Token::End ? query : std::nullopt;
}

}  // namespace vorlane
