#include "sql/fts/word_break.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "base/utf8.h"

namespace vorlane {
namespace {

std::vector<std::string> segments_of(std::string_view text,
                                     decltype(&WordSegments::next) next = &WordSegments::next) {
  std::vector<std::string> segments;
  WordSegments cut(text);
  for (auto segment = (cut.*next)(); !segment.empty(); segment = (cut.*next)())
    segments.emplace_back(segment);
  return segments;
}

// A line is a text in code points, with a division sign at every boundary and a cross everywhere else. Later
// versions of the file want other boundaries beside some characters.
TEST(WordBreak, AgreesWithTheTestsOfTheUnicodeConsortium) {
  std::ifstream file("/usr/share/unicode/auxiliary/WordBreakTest.txt");
  ASSERT_TRUE(file) << "install unicode-data";
  std::string line;
  std::getline(file, line);
  if (line != "# WordBreakTest-15.0.0.txt") GTEST_SKIP() << "words are cut as Unicode 15.0 has it";
  int cases = 0;
  while (std::getline(file, line)) {
    std::istringstream words(line.substr(0, line.find('#')));
    std::vector<std::string> expected;
    std::string text;
    for (std::string word; words >> word;) {
      if (word == "÷") {
        expected.emplace_back();
      } else if (word != "×") {
        append_scalar(expected.back(), std::stoul(word, nullptr, 16));
      }
    }
    if (expected.empty()) continue;
    expected.pop_back();  // after the last sign
    for (const std::string& segment : expected) text += segment;
    EXPECT_EQ(segments_of(text), expected) << line;
    std::erase_if(expected, [](const std::string& segment) { return !is_word(segment); });
    expected.insert(expected.begin(), {"two", "words"});
    EXPECT_EQ(segments_of("two words\n" + text, &WordSegments::next_word), expected) << line;
    ++cases;
  }
  EXPECT_GT(cases, 1000);
}

TEST(WordBreak, PassesPlainTextWithoutMissingAWord) {
  constexpr const char* kParts[] = {"a", "Z",  "9", "_", " ", " ",  "\n",     "\r\n",   ".",      ",",  ":",
                                    "'", "\"", "-", "(", "é", "中", "\u0301", "\u0903", "\u200d", "😀", "א"};
  std::mt19937 random(static_cast<unsigned>(GTEST_FLAG_GET(random_seed)));
  for (int round = 0; round < 100'000; ++round) {
    std::string text;
    const size_t kinds = round % 2 == 0 ? std::size(kParts) : 15;  // the first ones are ASCII
    for (size_t left = random() % 12; left > 0; --left) text += kParts[random() % kinds];
    std::vector<std::string> words = segments_of(text);
    std::erase_if(words, [](const std::string& segment) { return !is_word(segment); });
    ASSERT_EQ(segments_of(text, &WordSegments::next_word), words) << text;
  }
}

TEST(WordBreak, WordsHaveALetterOrADigit) {
  for (const char* word : {"a", "_9", "Ⅷ", "½", "中", "'é"}) EXPECT_TRUE(is_word(word)) << word;
  for (const char* other : {"", " ", "_", "—", "\u0301", "😀"}) EXPECT_FALSE(is_word(other)) << other;
}

}  // namespace
}  // namespace vorlane
