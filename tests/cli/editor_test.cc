#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include "cli/editor/history.h"
#include "cli/editor/line_editor.h"
#include "cli/editor/paint.h"
#include "cli/editor/sql_helper.h"

namespace vorlane {
namespace {

using K = KeyPress;

const SqlHelper kHelper = {{".schema", ".stats"}, {"users"}, {"id", "user_id", "Übung"}};

TEST(SqlHelper, Completes) {
  const std::pair<std::string, std::string> cases[] = {
      // The cursor stands at the bar.
      {".S|", "0: .schema .stats"},
      {".schema u|", "0: "},
      {"Sel|ect", "0: SELECT"},
      {"a.USER|", "2: users user_id"},
      {"(i|", "1: insert into index integer in is inner if id"},
      {"é+Üb|", "3: Übung"},
      {"x |", "2: "},
  };
  for (auto [line, expected] : cases) {
    const size_t cursor = line.find('|');
    const Completions found = kHelper.complete(line.erase(cursor, 1), cursor);
    EXPECT_EQ(fmt::format("{}: {}", found.begin, fmt::join(found.candidates, " ")), expected);
  }
}

TEST(SqlHelper, Highlights) {
  EXPECT_EQ(highlight(".tables 'x'"), "\x1b[1m\x1b[33m.tables 'x'\x1b[39m\x1b[0m");
  EXPECT_EQ(highlight("select 'it''s' éfrom t1 -3.14 'open"),
            kKeywordPaint.apply("select") + " " + kStringPaint.apply("'it'") + kStringPaint.apply("'s'") +
                " éfrom t1 -" + kNumberPaint.apply("3.14") + " " + kStringPaint.apply("'open"));
}

TEST(LineEditor, Keys) {
  const auto text = [](const char* typed) { return K{K::Text, typed}; };
  const struct {
    std::vector<KeyPress> keys;  // after "one t.wö" was typed
    std::string expected;        // with a bar at the cursor
  } cases[] = {
      {{{K::WordLeft}, {K::WordLeft}, {K::CutToEnd}, {K::Home}, {K::PutBack}}, "t.wö|one "},
      {{{K::CutWordLeft}}, "one |"},
      {{{K::Home}, {K::Left}, {K::Backspace}, {K::Transpose}, {K::WordRight}, {K::CutWordRight}}, "one|.wö"},
      {{{K::Transpose}, {K::Right}, {K::Delete}}, "one t.öw|"},
      {{text("e\u0301"), {K::Left}, {K::Left}, {K::Right}, {K::DeleteOrEnd}}, "one t.wö|"},
      {{{K::Up}, text("!"), {K::Up}, {K::Up}, {K::Down}}, "newer line!|"},
      {{{K::Up}, {K::Down}, {K::Down}}, "one t.wö|"},
      {{text("\nb\nc"), {K::Up}, {K::CutToHome}, {K::Down}}, "one t.wö\n\nc|"},
      {{{K::Search}, text("line"), {K::Search}, {K::Search}, {K::Delete}}, "older |ine"},
      {{{K::Search}, text("r"), text("x"), {K::Backspace}}, "newe|r line"},
      {{{K::Search}, text("old"), {K::CancelSearch}}, "one t.wö|"},
      {{text(" US"), {K::Complete}}, "one t.wö user|"},
  };
  for (const auto& [keys, expected] : cases) {
    History history;
    for (const char* line : {"older line", "newer line"}) history.add(line);
    LineEditor editor("> ", history, kHelper);
    editor.press(text("one t.wö"));
    for (const KeyPress& key : keys) editor.press(key);
    EXPECT_EQ(std::string(editor.text()).insert(editor.view().cursor, "|"), expected);
  }
}

}  // namespace
}  // namespace vorlane
