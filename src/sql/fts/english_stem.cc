#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

#include "sql/fts/english.h"

// A text index has "relat" for "relational" and for "relate", so who searches one finds the other. One
// version fills it, and others search it for decades. So no word may ever get another stem, not even a better
// one: an index that knows it by the old one would miss rows. The rules are those called Porter2, with the
// exceptions that they had when the first index was made.
//
// Suffixes go in steps, at most one in each, and only where enough of the word is left. Two places tell that:
// R1 begins behind the first consonant that follows a vowel, and R2 behind the next such one. In "relational"
// these are "ational" and "ional". So "ational" becomes "ate", as it lies in R1, and the "e" goes last, as it
// lies in R2.

namespace vorlane {
namespace {

enum class Region : uint8_t { R1, R2 };
using enum Region;

struct Suffix {
  std::string_view letters;
  std::string_view replacement;
  Region region = R1;             // where it must lie
  std::string_view follows = {};  // what letters may stand before it, unless all
};

// The suffixes of one step, in groups by their last two letters: most words end like none of them, and that
// shows at once.
template <size_t N>
class SuffixTable {
 public:
  consteval explicit SuffixTable(const Suffix (&suffixes)[N]) {
    std::ranges::copy(suffixes, suffixes_.begin());
    std::ranges::sort(suffixes_, [](const Suffix& a, const Suffix& b) {
      const size_t group = group_of(a.letters), other = group_of(b.letters);
      return group != other ? group < other : a.letters.size() > b.letters.size();
    });
    for (size_t group = 0, i = 0; group < begins_.size(); ++group) {
      while (i < N && group_of(suffixes_[i].letters) < group) ++i;
      begins_[group] = static_cast<uint8_t>(i);
    }
  }

  // The longest one with which the word ends, or null.
  const Suffix* find(std::string_view word) const {
    if (word.size() < 2) return nullptr;
    const size_t group = group_of(word);
    for (size_t i = begins_[group]; i < begins_[group + 1]; ++i)
      if (word.ends_with(suffixes_[i].letters)) return &suffixes_[i];
    return nullptr;
  }

 private:
  static constexpr size_t kLetters = 32;

  static constexpr size_t group_of(std::string_view word) {
    return word[word.size() - 2] % kLetters * kLetters + word.back() % kLetters;
  }

  std::array<Suffix, N> suffixes_;                       // the longest of a group comes first
  std::array<uint8_t, kLetters * kLetters + 1> begins_;  // of the groups, and the end of the last
};

// The first step leaves one suffix of two: "ization" is "ize" with "ation". The next makes that shorter, and
// the last takes what is still there.
constexpr SuffixTable kFirstSuffixes({
    {"abli", "able"},       {"alism", "al"},    {"aliti", "al"},    {"alli", "al"},
    {"anci", "ance"},       {"ation", "ate"},   {"ational", "ate"}, {"ator", "ate"},
    {"biliti", "ble"},      {"bli", "ble"},     {"enci", "ence"},   {"entli", "ent"},
    {"fulli", "ful"},       {"fulness", "ful"}, {"iveness", "ive"}, {"iviti", "ive"},
    {"ization", "ize"},     {"izer", "ize"},    {"lessli", "less"}, {"li", "", R1, "cdeghkmnrt"},
    {"ogi", "og", R1, "l"}, {"ousli", "ous"},   {"ousness", "ous"}, {"tional", "tion"},
});

constexpr SuffixTable kNextSuffixes({
    {"alize", "al"},
    {"ational", "ate"},
    {"ative", "", R2},
    {"ful", ""},
    {"ical", "ic"},
    {"icate", "ic"},
    {"iciti", "ic"},
    {"ness", ""},
    {"tional", "tion"},
});

constexpr SuffixTable kLastSuffixes({
    {"able", "", R2},
    {"al", "", R2},
    {"ance", "", R2},
    {"ant", "", R2},
    {"ate", "", R2},
    {"ement", "", R2},
    {"ence", "", R2},
    {"ent", "", R2},
    {"er", "", R2},
    {"ible", "", R2},
    {"ic", "", R2},
    {"ion", "", R2, "st"},
    {"ism", "", R2},
    {"iti", "", R2},
    {"ive", "", R2},
    {"ize", "", R2},
    {"ment", "", R2},
    {"ous", "", R2},
});

// Whole words, of which the steps would make something else.
constexpr SuffixTable kExceptions({
    {"andes", "andes"},
    {"atlas", "atlas"},
    {"bias", "bias"},
    {"cosmos", "cosmos"},
    {"dying", "die"},
    {"early", "earli"},
    {"gently", "gentl"},
    {"howe", "howe"},
    {"idly", "idl"},
    {"lying", "lie"},
    {"news", "news"},
    {"only", "onli"},
    {"singly", "singl"},
    {"skies", "sky"},
    {"skis", "ski"},
    {"sky", "sky"},
    {"tying", "tie"},
    {"ugly", "ugli"},
});

constexpr std::string_view kNoParticiples[] = {"canning", "earring", "exceed",  "herring",
                                               "inning",  "outing",  "proceed", "succeed"};

constexpr bool is_one_of(char c, std::string_view letters) { return letters.find(c) != letters.npos; }

// Whether this byte belongs to the character before it.
constexpr bool is_continuation(char c) { return (c & 0xC0) == 0x80; }

bool has_three_letters(std::string_view word) {
  size_t count = 0;
  for (const char c : word)
    if (!is_continuation(c) && ++count == 3) return true;
  return false;
}

// A word that loses its suffixes where it stands.
class Word {
 public:
  explicit Word(std::span<char> letters) : letters_(letters.data()), size_(letters.size()) {
    if (letters_[0] == '\'') ++letters_, --size_;
    r1_ = begin_of_r1();
    r2_ = end_of_syllable(r1_);
  }

  std::string_view stem() {
    drop_possessive();
    drop_plural();
    drop_past_or_ing();
    turn_y_into_i();
    replace_suffix(kFirstSuffixes);
    replace_suffix(kNextSuffixes);
    replace_suffix(kLastSuffixes);
    drop_last_letter();
    return text();
  }

 private:
  std::string_view text() const { return {letters_, size_}; }
  bool ends_with(std::string_view suffix) const { return text().ends_with(suffix); }
  void drop(size_t count) { size_ -= count; }

  // Else "general" and "generate" had the same stem, and so had "community" and "communism".
  size_t begin_of_r1() const {
    if (text().starts_with("gener") || text().starts_with("arsen")) return 5;
    if (text().starts_with("commun")) return 6;
    return end_of_syllable(0);
  }

  // Behind the next consonant that follows a vowel.
  size_t end_of_syllable(size_t at) const {
    while (at < size_ && !is_vowel(at)) ++at;
    while (at < size_ && is_vowel(at)) ++at;
    if (at < size_) ++at;
    while (at < size_ && is_continuation(letters_[at])) ++at;
    return at;
  }

  void drop_possessive() {
    if (ends_with("'s'")) return drop(3);
    if (ends_with("'s")) return drop(2);
    if (ends_with("'")) drop(1);
  }

  // Also makes "cri" of "cried", as of "cries". "ties" and "tied" keep their "e".
  void drop_plural() {
    if (ends_with("sses")) return drop(2);
    if (ends_with("ies") || ends_with("ied")) return drop(letter_before(size_ - 3) > 0 ? 2 : 1);
    if (!ends_with("s") || ends_with("us") || ends_with("ss")) return;
    if (has_vowel(letter_before(size_ - 1))) drop(1);
  }

  void drop_past_or_ing() {
    std::string_view word = text();
    if (word.ends_with("ly")) word.remove_suffix(2);
    if (!word.ends_with("ed") && !word.ends_with("ing")) return;
    if (std::ranges::find(kNoParticiples, text()) != std::end(kNoParticiples)) return;
    if (word.ends_with("eed")) {
      if (word.size() - 3 >= r1_) size_ = word.size() - 1;
      return;
    }
    const size_t rest = word.size() - (word.ends_with("ed") ? 2 : 3);
    if (!has_vowel(rest)) return;
    size_ = rest;
    mend_end();
  }

  // "hopping" comes from "hop", "hoping" from "hope".
  void mend_end() {
    if (ends_with("at") || ends_with("bl") || ends_with("iz") || (size_ == r1_ && ends_short(size_))) {
      letters_[size_++] = 'e';
    } else if (size_ > 1 && letters_[size_ - 1] == letters_[size_ - 2] &&
               is_one_of(letters_[size_ - 1], "bdfgmnprt")) {
      drop(1);
    }
  }

  void turn_y_into_i() {
    if (!ends_with("y")) return;
    const size_t before = letter_before(size_ - 1);
    if (before > 0 && !is_vowel(before)) letters_[size_ - 1] = 'i';
  }

  template <size_t N>
  void replace_suffix(const SuffixTable<N>& suffixes) {
    const Suffix* suffix = suffixes.find(text());
    if (suffix == nullptr) return;
    const size_t begin = size_ - suffix->letters.size();
    if (begin < (suffix->region == R1 ? r1_ : r2_)) return;
    if (!suffix->follows.empty() && !is_one_of(letters_[begin - 1], suffix->follows)) return;
    std::ranges::copy(suffix->replacement, letters_ + begin);
    size_ = begin + suffix->replacement.size();
  }

  // An "e", or one of two "l".
  void drop_last_letter() {
    if (size_ <= r1_) return;
    const size_t last = size_ - 1;
    if (ends_with("e") ? last >= r2_ || !ends_short(last) : last >= r2_ && ends_with("ll")) drop(1);
  }

  // A "y" is a consonant where the word begins and behind a vowel, as in "yes" and "boy". So in a row of them
  // every second one is.
  bool is_vowel(size_t at) const {
    const char letter = letters_[at];
    if (letter != 'y')
      return letter == 'a' || letter == 'e' || letter == 'i' || letter == 'o' || letter == 'u';
    size_t first = at;
    while (first > 0 && letters_[first - 1] == 'y') --first;
    const bool is_first_vowel = first > 0 && !is_vowel(first - 1);
    return is_first_vowel == ((at - first) % 2 == 0);
  }

  bool has_vowel(size_t end) const {
    size_t at = 0;
    while (at < end && !is_vowel(at)) ++at;
    return at < end;
  }

  // Where the letter before `end` begins.
  size_t letter_before(size_t end) const {
    while (end > 0 && is_continuation(letters_[--end])) {
    }
    return end;
  }

  // Whether a short syllable ends here, as in "hop" and "at".
  bool ends_short(size_t end) const {
    const size_t last = letter_before(end);
    if (last == 0 || is_vowel(last) || !is_vowel(last - 1)) return false;
    return last == 1 || (!is_vowel(last - 2) && !is_one_of(letters_[last], "wxy"));
  }

  char* letters_;
  size_t size_;
  size_t r1_;
  size_t r2_;
};

}  // namespace

std::string_view stem_english(std::span<char> letters) {
  const std::string_view word(letters.data(), letters.size());
  const Suffix* exception = kExceptions.find(word);
  if (exception != nullptr && exception->letters.size() == word.size()) {
    std::ranges::copy(exception->replacement, letters.begin());
    return word.substr(0, exception->replacement.size());
  }
  return has_three_letters(word) ? Word(letters).stem() : word;
}

}  // namespace vorlane
