#include "sql/fts/analyze.h"

#include <gtest/gtest.h>

#include <iterator>
#include <random>

#include "base/bytes.h"
#include "base/hex.h"
#include "base/utf8.h"
#include "crypto/sha256.h"
#include "fts_testing.h"
#include "sql/fts/fold.h"

namespace vorlane {
namespace {

std::string words_of(TsConfig config, std::string_view text) {
  std::string words;
  FtsTokenizer tokenizer(config, text, nullptr);
  while (const auto word = tokenizer.next())
    words += (words.empty() ? "" : " ") + std::string(word->lexeme) + "@" + std::to_string(word->position);
  return words;
}

TEST(FtsTokenizer, FindsWordsAndTheirPlaces) {
  const struct {
    const char* text;
    const char* simple;
    const char* english;
  } cases[] = {
      {"The quick brown foxes jumped", "the@1 quick@2 brown@3 foxes@4 jumped@5",
       "quick@2 brown@3 fox@4 jump@5"},
      {"to be or not", "to@1 be@2 or@3 not@4", ""},
      {" ... — !", "", ""},
      {"Don't pay 3.14 for foo_bar!", "don't@1 pay@2 3.14@3 for@4 foo_bar@5",
       "don't@1 pay@2 3.14@3 foo_bar@5"},
      {"ＡＢＣ ﬁne", "abc@1 fine@2", "abc@1 fine@2"},
      {"Anna’s ‘cats’ don’t", "anna's@1 cats@2 don't@3", "anna@1 cat@2 don't@3"},
      {"ΟΔΟΣ ΣΑΣ", "οδος@1 σας@2", "οδος@1 σας@2"},
      {"e\u0301te\u0301 İ", "été@1 i\u0307@2", "été@1 i\u0307@2"},
      {"中文 Ⅷ", "中@1 文@2 viii@3", "中@1 文@2 viii@3"},
  };
  for (const auto& [text, simple, english] : cases) {
    EXPECT_EQ(words_of(TsConfig::Simple, text), simple);
    EXPECT_EQ(words_of(TsConfig::English, text), english);
  }
}

// An index holds the words that some system found in years past, and they are looked up on any other. So this
// sum must be the same with every version of ICU: when it differs, the code is wrong and not the sum.
TEST(FtsTokenizer, FindsTheSameWordsOnEverySystem) {
  std::vector<std::string> characters;
  for (char32_t scalar = 0x80; scalar < 0x34000; ++scalar) {
    if (scalar == 0xD800) scalar = 0xE000;
    append_scalar(characters.emplace_back(), scalar);
  }
  Sha256 sum;
  for (const std::string& c : characters)
    sum.add(
        words_of(TsConfig::Simple, "a" + c + "b 1" + c + "2 " + c + " ΑΣ" + c + " ΑΣ" + c + "Α a\u200d" + c));

  constexpr const char* kParts[] = {"a", "1", " ",  "_",      ".",      "'", "\"",
                                    "Σ", "א", "カ", "\u0301", "\u200d", "🇩"};
  std::mt19937 random(15);
  for (int round = 0; round < 100'000; ++round) {
    std::string text;
    for (int i = 0; i < 10; ++i)
      text += i % 2 == 0 ? kParts[random() % std::size(kParts)] : characters[random() % characters.size()];
    sum.add(words_of(TsConfig::Simple, text));
  }
  Digest32 digest;
  sum.finish(digest);
  EXPECT_EQ(to_hex(view(digest)), "4181894df816f2c5a57e932a0319f36a92eac285b365a7b300105edc167e4f4b");
}

TEST(FtsTokenizer, CountsToItsLastPosition) {
  std::string text;
  for (int i = 0; i < 20'000; ++i) text += "w ";
  FtsTokenizer tokenizer(TsConfig::Simple, text, nullptr);
  for (int i = 1; i <= 20'000; ++i) ASSERT_EQ(tokenizer.next()->position, std::min(i, 16'384));
  EXPECT_FALSE(tokenizer.next());
}

TEST(FtsTokenizer, RefusesLongWordsAndStops) {
  const auto analyze = [](size_t letters) { return words_of(TsConfig::Simple, std::string(letters, 'x')); };
  EXPECT_EQ(analyze(65'535).size(), 65'537);
  EXPECT_EQ(outcome([&] { return analyze(70'000); }),
            "invalid value: FTS lexeme is 70000 bytes; the maximum is 65535");
  CancelFlag flag;
  flag.trip();
  EXPECT_THROW(FtsTokenizer(TsConfig::Simple, "x", &flag), StorageError);
}

// A long text is folded in pieces, which must not show.
TEST(FoldText, FoldsPiecesAsAWhole) {
  const std::string unit = "ΟΔΟΣ, Ａ e\u0301 中文 ";
  std::string text, expected;
  for (int i = 0; i < 20'000; ++i) {
    text += unit;
    expected += "οδος, a é 中文 ";
  }
  for (const size_t shift : {0, 1, 2, 3, 5, 8, 13, 21})
    EXPECT_EQ(fold_text(std::string(shift, 'X') + text, nullptr), std::string(shift, 'x') + expected);
}

// After 256 marks in a row a new run begins. Signs such as the variation selector do not count.
TEST(FoldText, OrdersTheMarksOfALetter) {
  const auto repeat = [](size_t count, std::string_view text) {
    std::string repeated;
    while (count-- > 0) repeated += text;
    return repeated;
  };
  const std::string above = "\u0301", below = "\u0323", selectors = repeat(250, "\ufe0f");
  EXPECT_EQ(fold_text("a" + selectors + repeat(4, above + below), nullptr),
            "a" + selectors + repeat(4, below) + repeat(4, above));
  EXPECT_EQ(fold_text("x" + repeat(256, above) + below, nullptr), "x" + repeat(256, above) + below);
}

TEST(TsConfig, Names) {
  EXPECT_EQ(parse_ts_config("Simple"), TsConfig::Simple);
  EXPECT_EQ(parse_ts_config("Pg_Catalog.English"), TsConfig::English);
  EXPECT_EQ(outcome([] { return parse_ts_config("English "), ""; }),
            "unsupported: unknown text search configuration: english ");
}

}  // namespace
}  // namespace vorlane
