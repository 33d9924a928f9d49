#include "sql/fts/english.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>

namespace vorlane {
namespace {

constexpr std::string_view kEnglishStopWords[] = {
    "a",          "about", "above",   "after",   "again",  "against",    "all",     "am",    "an",
    "and",        "any",   "are",     "as",      "at",     "be",         "because", "been",  "before",
    "being",      "below", "between", "both",    "but",    "by",         "can",     "did",   "do",
    "does",       "doing", "don",     "down",    "during", "each",       "few",     "for",   "from",
    "further",    "had",   "has",     "have",    "having", "he",         "her",     "here",  "hers",
    "herself",    "him",   "himself", "his",     "how",    "i",          "if",      "in",    "into",
    "is",         "it",    "its",     "itself",  "just",   "me",         "more",    "most",  "my",
    "myself",     "no",    "nor",     "not",     "now",    "of",         "off",     "on",    "once",
    "only",       "or",    "other",   "our",     "ours",   "ourselves",  "out",     "over",  "own",
    "s",          "same",  "she",     "should",  "so",     "some",       "such",    "t",     "than",
    "that",       "the",   "their",   "theirs",  "them",   "themselves", "then",    "there", "these",
    "they",       "this",  "those",   "through", "to",     "too",        "under",   "until", "up",
    "very",       "was",   "we",      "were",    "what",   "when",       "where",   "which", "while",
    "who",        "whom",  "why",     "will",    "with",   "you",        "your",    "yours", "yourself",
    "yourselves",
};
static_assert(std::ranges::is_sorted(kEnglishStopWords));

// A word as one number that sorts as its bytes do, so that the search compares without a branch.
using Packed = unsigned __int128;

constexpr Packed pack(std::string_view word) {
  Packed packed = 0;
  for (const char c : word) packed = packed << 8 | static_cast<unsigned char>(c);
  return packed << 8 * (sizeof(Packed) - word.size());
}

// Filled up with a number above all words to a size that halves evenly.
constexpr auto kPackedStopWords = [] {
  std::array<Packed, std::bit_ceil(std::size(kEnglishStopWords))> packed;
  packed.fill(~Packed{0});
  std::ranges::transform(kEnglishStopWords, packed.begin(), pack);
  return packed;
}();

constexpr size_t kLongest = std::ranges::max(kEnglishStopWords, {}, &std::string_view::size).size();

}  // namespace

bool is_stop_word(std::string_view word) noexcept {
  if (word.empty() || word.size() > kLongest) return false;
  const Packed wanted = pack(word);
  const Packed* place = kPackedStopWords.data();
  for (size_t half = kPackedStopWords.size() / 2; half > 0; half /= 2)
    place += static_cast<size_t>(place[half] <= wanted) * half;
  return *place == wanted;
}

}  // namespace vorlane
