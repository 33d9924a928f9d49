#include "sql/connection/show.h"

#include <fmt/format.h>

#include "base/ascii.h"
#include "base/utf8.h"

namespace vorlane {
namespace {

constexpr std::string_view kShowTriggers = "show triggers";
constexpr std::string_view kOn = "on ";

std::string_view trim_statement(std::string_view text) {
  text = trim_white_space(text);
  while (text.ends_with(';')) text.remove_suffix(1);
  return trim_white_space(text);
}

std::string triggers_query(std::string_view where) {
  return fmt::format(
      "SELECT trigger_name, event_object_table AS table_name, action_timing, event_manipulation, "
      "action_orientation, action_statement FROM information_schema.triggers{} ORDER BY trigger_name",
      where);
}

std::optional<std::string> find_triggers_query(std::string_view rest) {
  if (rest.empty()) return triggers_query("");
  if (!starts_with_ignore_case(rest, kOn)) return std::nullopt;
  std::string table;
  for (const char c : trim_statement(rest.substr(kOn.size()))) table.append(c == '\'' ? 2 : 1, c);
  if (table.empty()) return std::nullopt;
  return triggers_query(fmt::format(" WHERE LOWER(event_object_table) = LOWER('{}')", table));
}

}  // namespace

std::optional<std::string> find_show_query(std::string_view sql) {
  // Every statement comes by here, and nearly all begin with their first word.
  if (!sql.empty() && is_ascii_letter(sql.front()) && !starts_with_ignore_case(sql, "show"))
    return std::nullopt;
  const std::string_view text = trim_statement(sql);
  if (starts_with_ignore_case(text, kShowTriggers))
    return find_triggers_query(trim_white_space(text.substr(kShowTriggers.size())));
  if (equals_ignore_case(text, "show materialized views"))
    return "SELECT matviewname, ispopulated, hasindexes, definition FROM pg_matviews ORDER BY matviewname";
  return std::nullopt;
}

}  // namespace vorlane
