#include "sql/fts/tsquery.h"

#include <gtest/gtest.h>

#include "fts_testing.h"

namespace vorlane {
namespace {

using namespace std::string_literals;

std::string repeat(const std::string& text, int times) {
  std::string all;
  for (int i = 0; i < times; ++i) all += text;
  return all;
}

constexpr char kTooComplex[] = "invalid value: tsquery exceeds the complexity limit (4096 nodes, depth 64)";

TEST(TsQuery, Parser) {
  const struct {
    std::string text;
    const char* parsed;
  } cases[] = {
      {"fat | rat & cat", "('fat' | 'rat' & 'cat')"},
      {"a | b | c", "(('a' | 'b') | 'c')"},
      {"a <-> b <2> c", "'a' <-> 'b' <2> 'c'"},
      {"!a <-> b", "!'a' <-> 'b'"},
      {"a <-> (!b)", "'a' <-> !'b'"},
      {" ( a\t|\nb )\f&\rc ", "('a' | 'b') & 'c'"},
      {"a <007> b", "'a' <7> 'b'"},
      {"super:* & x:AbD & y: & z:*c*", "'super':* & 'x':ABD & 'y' & 'z':*C"},
      {"'multi word & text':*", "'multi word & text':*"},
      {"été_Ⅷ", "'été_Ⅷ'"},
      {"", "invalid value: expected lexeme at: "},
      {"a & ", "invalid value: expected lexeme at: "},
      {"()", "invalid value: expected lexeme at: )"},
      {"a <-> !b", "invalid value: expected lexeme at: !b"},
      {"a\vb", "invalid value: unexpected trailing input in tsquery: \vb"},
      {"x:E", "invalid value: unexpected trailing input in tsquery: E"},
      {"(a|b):A", "invalid value: unexpected trailing input in tsquery: :A"},
      {"'it''s'", "invalid value: unexpected trailing input in tsquery: 's'"},
      {"(a", "invalid value: missing closing paren"},
      {"'a", "invalid value: unterminated quoted lexeme in tsquery"},
      {"''", "invalid value: empty lexeme in tsquery"},
      {"a < -> b", "invalid value: expected distance after '<' in phrase op"},
      {"a <", "invalid value: expected distance after '<' in phrase op"},
      {"a <-x b", "invalid value: expected '<->' phrase op"},
      {"a <3 b", "invalid value: expected '>' after distance"},
      {"a <0> b", "invalid value: phrase distance 0 out of range 1..=16383"},
      {"a <16384> b", "invalid value: phrase distance 16384 out of range 1..=16383"},
      {"a <70000> b", "invalid value: invalid phrase distance: 70000"},
      {"'" + std::string(65'536, 'x') + "'",
       "invalid value: FTS lexeme is 65536 bytes; the maximum is 65535"},
      {repeat("a|", 64) + "a", kTooComplex},
      {repeat("(", 65) + "a" + repeat(")", 65), kTooComplex},
      {repeat("!", 64) + "a", kTooComplex},
      {repeat("(" + repeat("a&", 63) + "a)|", 33) + "a", kTooComplex},
  };
  for (const auto& [text, parsed] : cases)
    EXPECT_EQ(outcome([&] { return parse_tsquery(text, nullptr).to_text(); }), parsed) << text.substr(0, 100);

  for (const auto& text :
       {repeat("a|", 63) + "a", repeat("(", 64) + "a" + repeat(")", 64), repeat("!", 63) + "a"})
    EXPECT_NO_THROW(parse_tsquery(text, nullptr)) << text;
}

TEST(TsQuery, StoredForm) {
  const struct {
    const char* query;
    std::string bytes;
  } cases[] = {
      {"fat & rat:*", "\1\0\3\0fat\0\0\0\3\0rat\0\1"s},
      {"a <2> b:A | !c", "\2\4\2\0\0\1\0a\0\0\0\1\0b\10\0\3\0\1\0c\0\0"s},
  };
  for (const auto& [query, bytes] : cases) {
    EXPECT_EQ(make_query(query).as_bytes(), bytes);
    EXPECT_EQ(TsQuery::decode(bytes).encode(), bytes);
  }
}

TEST(TsQuery, RefusesDamagedBytes) {
  const std::string lexeme = "\0\1\0a\0\0"s;
  const struct {
    std::string bytes;
    const char* text;
  } cases[] = {
      {"", "invalid value: truncated tsquery"},
      {"\1"s + lexeme, "invalid value: truncated tsquery"},
      {"\0\1"s, "invalid value: truncated tsquery lex"},
      {"\0\1\0a\0"s, "invalid value: truncated tsquery lex body"},
      {"\4\1"s, "invalid value: truncated phrase distance"},
      {"\5"s, "invalid value: unknown tsquery tag: 5"},
      {lexeme + "x", "invalid value: trailing tsquery bytes"},
      {"\4\0\0"s + lexeme + "\0\1\0\xFF\x09\x03"s, "'a' <0> '\uFFFD':*AD"},
      {repeat("\3", 64) + lexeme, kTooComplex},
  };
  for (const auto& [bytes, text] : cases)
    EXPECT_EQ(outcome([&] { return TsQuery::decode(bytes).to_text(); }), text);
  EXPECT_EQ(tsquery_display_text("\5"), "<invalid tsquery>");
}

TEST(TsQuery, HasAtMost4096Nodes) {
  const auto join = [](size_t lexemes) {
    return TsQuery::join_all(TsQuery::Or, std::vector(lexemes, TsQuery::lexeme("a")));
  };
  const TsQuery largest = TsQuery::negation(join(2048));
  EXPECT_EQ(TsQuery::decode(largest.encode()).encode(), largest.encode());
  EXPECT_EQ(outcome([&] { return TsQuery::negation(largest).encode(); }), kTooComplex);
  EXPECT_EQ(join(5).to_text(), "((('a' | 'a') | ('a' | 'a')) | 'a')");
}

}  // namespace
}  // namespace vorlane
