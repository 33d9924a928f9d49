#include "sql/parser/statement_scanner.h"

#include <gtest/gtest.h>

#include <sstream>

namespace vorlane {
namespace {

// The text with "|" where a statement ends; behind a line "+" when one goes on, "~" in quotes or a comment.
std::string mark(const std::string& text) {
  StatementScanner scanner;
  std::istringstream lines(text);
  std::string marked;
  for (std::string line; std::getline(lines, line);) {
    const std::vector<size_t> ends = scanner.read_line(line);
    for (auto end = ends.rbegin(); end != ends.rend(); ++end) line.insert(*end, "|");
    marked += line + (scanner.is_in_quotes_or_comment() ? "~" : scanner.is_whole() ? "" : "+") + "\n";
  }
  return marked;
}

TEST(StatementScanner, FindsTheEndsOfStatements) {
  const char* const cases[] = {
      "SELECT 1;| SELECT 2;|; -- first\n\nSELECT+\n3;| SELECT+\n",
      "DELETE FROM t -- old ones; it's so+\nWHERE a < 5;|\n",
      "SELECT 'a;~\n'';~\n\\';|\n",
      "SELECT \"a;~\n\", `;'`;|\n",
      "SELECT E'\\';\\~\n\\';~\n', x'0~\n\\';|\n",
      "SELECT $a$ ; $$~\n; $a$, $1;|\n",
      "/* a; /* b~\n*/ ; ~\n*/\nBEGIN;| /*~\n/ ; */\n",
      "SELECT \\ \xff;|\n",
      "CREATE TRIGGER g AFTER UPDATE OF begin ON t BEGIN+\nSELECT CASE WHEN 1 THEN 2 END;+\n"
      "SELECT new.end; UPDATE u SET end = 1;+\nEND+\n;|\n",
      "create temp trigger g after insert on t begin delete from u end;|\n",
      "CREATE TRIGGER g AFTER INSERT ON t WHEN new.begin UPDATE u SET begin = 1;|\n",
      "CREATE TABLE trigger (a INTEGER REFERENCES t ON DELETE CASCADE, begin TEXT);|\n",
  };
  for (const std::string expected : cases) {
    std::string text = expected;
    std::erase_if(text, [](char c) { return c == '|' || c == '+' || c == '~'; });
    EXPECT_EQ(mark(text), expected);
  }
}

}  // namespace
}  // namespace vorlane
