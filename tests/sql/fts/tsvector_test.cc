#include "sql/fts/tsvector.h"

#include <gtest/gtest.h>

#include "fts_testing.h"
#include "sql/fts/constructors.h"

namespace vorlane {
namespace {

using namespace std::string_literals;

TEST(TsVector, StoredForm) {
  const Value document = eval_to_tsvector(TsConfig::English, "The quick brown foxes", nullptr);
  EXPECT_EQ(document.as_bytes(),
            "\0\3\0\0\0"
            "\5\0brown\1\0\3\0"
            "\3\0fox\1\0\4\0"
            "\5\0quick\1\0\2\0"s);
  EXPECT_EQ(make_document("a:3A").as_bytes(), "\0\1\0\0\0\1\0a\1\0\3\xC0"s);
  EXPECT_EQ(make_document("").as_bytes(), "\0\0\0\0\0"s);
}

TEST(TsVector, ArrangesWhatItIsGiven) {
  const struct {
    const char* given;
    const char* stored;
  } cases[] = {
      {"fox:4A brown:3 quick:5C,2", "'brown':3 'fox':4A 'quick':2,5C"},
      {"x:3A,3C,3A", "'x':3C,3A"},
      {"abcdefghi:1 abcdefgh:2 abcdefg abcdefghi:1", "'abcdefg' 'abcdefgh':2 'abcdefghi':1"},
      {"gone:16384 gone:0 last:16383", "'gone' 'last':16383"},
  };
  for (const auto& [given, stored] : cases) EXPECT_EQ(show(make_document(given)), stored);
  EXPECT_EQ(make_document("gone:16384").as_bytes(), "\1\1\0\0\0\4\0gone\0\0"s);
}

TEST(TsVector, KeepsThePositionsThatCameFirst) {
  TsVector rising, falling;
  for (uint16_t i = 1; i <= 300; ++i) {
    rising.add_position("x", i, 0);
    falling.add_position("x", 301 - i, 0);
  }
  const auto ends = [](const std::string& bytes) {
    const auto entry = TsVectorReader(bytes).next_lexeme();
    EXPECT_EQ(entry->positions.size(), 255);
    return std::pair<int, int>(entry->positions[0], entry->positions[254]);
  };
  const std::string first = rising.encode(nullptr), last = falling.encode(nullptr);
  EXPECT_EQ(ends(first), std::pair(1, 255));
  EXPECT_EQ(ends(last), std::pair(46, 300));
}

TEST(TsVector, RefusesDamagedBytes) {
  const struct {
    std::string bytes;
    const char* text;
  } cases[] = {
      {"", "invalid value: empty tsvector"},
      {"\0\1\0\0"s, "invalid value: truncated tsvector header"},
      {"\0\1\0\0\0\1"s, "invalid value: truncated tsvector lex"},
      {"\0\1\0\0\0\2\0a"s, "invalid value: truncated lex bytes"},
      {"\0\1\0\0\0\1\0a\1"s, "invalid value: truncated pos count"},
      {"\0\1\0\0\0\1\0a\1\0\1"s, "invalid value: truncated positions"},
      {"\0\1\0\0\0\1\0a\0\0trailing"s, "'a'"},
  };
  for (const auto& [bytes, text] : cases)
    EXPECT_EQ(outcome([&] { return tsvector_to_text(bytes, nullptr); }), text);
  EXPECT_EQ(tsvector_display_text(""), "<invalid tsvector>");
}

TEST(TsVector, Concat) {
  const auto concat = [](const char* left, const char* right) {
    return tsvector_to_text(
        tsvector_concat(make_document(left).as_bytes(), make_document(right).as_bytes(), nullptr), nullptr);
  };
  EXPECT_EQ(concat("a:1 c", "a:1,2B b:1"), "'a':1,2B 'b':1 'c'");
}

}  // namespace
}  // namespace vorlane
