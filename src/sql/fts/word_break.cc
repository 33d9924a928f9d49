#include "sql/fts/word_break.h"

#include <algorithm>
#include <array>
#include <cstdint>

#include "base/ascii.h"
#include "base/characters.h"
#include "base/utf8.h"

namespace vorlane {
namespace {

using enum WordBreak;

// Sets of word-break classes, one bit for each.
template <class... Kinds>
constexpr uint32_t set_of(Kinds... kinds) {
  return ((1U << static_cast<uint32_t>(kinds)) | ...);
}
constexpr bool contains(uint32_t set, WordBreak kind) {
  return (set >> static_cast<uint32_t>(kind) & 1) != 0;
}

constexpr uint32_t kLetters = set_of(ALetter, HebrewLetter);
constexpr uint32_t kMarks = set_of(Extend, Zwj);  // they belong to what they follow

// The classes that continue a segment right after a character of this one.
constexpr uint32_t joined_by(WordBreak last) {
  switch (last) {
    case ALetter:
    case Numeric:
      return kLetters | set_of(Numeric, ExtendNumLet);
    case HebrewLetter:
      return kLetters | set_of(Numeric, ExtendNumLet, SingleQuote);
    case Katakana:
      return set_of(Katakana, ExtendNumLet);
    case ExtendNumLet:
      return kLetters | set_of(Numeric, Katakana, ExtendNumLet);
    case RegionalIndicator:
      return set_of(RegionalIndicator);
    case WSegSpace:
      return set_of(WSegSpace);
    default:
      return 0;
  }
}

// The classes of which one must follow for `middle`, such as the apostrophe of "don't", to continue a
// segment.
constexpr uint32_t joined_across(WordBreak last, WordBreak middle) {
  constexpr uint32_t kBoth = set_of(MidNumLet, SingleQuote);
  if (contains(kLetters, last) && contains(kBoth | set_of(MidLetter), middle)) return kLetters;
  if (last == Numeric && contains(kBoth | set_of(MidNum), middle)) return set_of(Numeric);
  if (last == HebrewLetter && middle == DoubleQuote) return set_of(HebrewLetter);
  return 0;
}

// How plain text is cut, which is nearly all text.
enum class Plain : uint8_t {
  No,      // a character beyond ASCII
  Joined,  // a letter, a digit or an underscore: they always hold together
  Middle,  // such as the apostrophe of "don't"
  Apart,   // any other: it ends every word, and is in none
};

constexpr auto kPlain = [] {
  std::array<Plain, 256> table{};
  std::fill_n(table.begin(), 128, Plain::Apart);
  for (const char middle : {'.', ',', ':', ';', '\''}) table[middle] = Plain::Middle;
  for (char letter = 'a'; letter <= 'z'; ++letter)
    table[letter] = table[to_ascii_upper(letter)] = Plain::Joined;
  for (char digit = '0'; digit <= '9'; ++digit) table[digit] = Plain::Joined;
  table['_'] = Plain::Joined;
  return table;
}();

Plain plain_at(std::string_view text, size_t at) { return kPlain[static_cast<unsigned char>(text[at])]; }

size_t ascii_word_length(std::string_view text) {
  size_t length = 0;
  while (length < text.size() && plain_at(text, length) == Plain::Joined) ++length;
  return length;
}

// The length of what stands before the first word of plain text. A mark belongs to what it follows, and that
// may be several spaces.
size_t plain_gap_length(std::string_view text) {
  size_t length = 0;
  while (length < text.size() && plain_at(text, length) >= Plain::Middle) ++length;
  if (length == 0 || length == text.size() || plain_at(text, length) == Plain::Joined) return length;
  while (--length > 0 && text[length] == ' ' && text[length - 1] == ' ') {
  }
  return length;
}

// The length of the first word where, as behind most, something plain ends it; else 0.
size_t plain_word_length(std::string_view text) {
  const size_t length = ascii_word_length(text);
  if (length + 1 >= text.size() || text[0] == '_') return 0;
  const Plain behind = plain_at(text, length);
  const bool has_ended =
      behind == Plain::Apart || (behind == Plain::Middle && plain_at(text, length + 1) >= Plain::Middle);
  return has_ended ? length : 0;
}

// The first segment of a text, which grows until it meets a boundary. What lies before a boundary never
// decides about the next one.
class Segment {
 public:
  explicit Segment(std::string_view text) : text_(text) {
    const size_t run = ascii_word_length(text);
    const Character first = character_at(text, run > 0 ? run - 1 : 0);
    end_ = std::max<size_t>(run, first.length);
    last_ = first.word_break;
    after_joiner_ = last_ == Zwj;
  }

  size_t length() {
    if (last_ == Newline) return text_.starts_with("\r\n") ? 2 : end_;
    while (end_ < text_.size()) {
      const Character next = character_at(text_, end_);
      if (!take_mark(next) && !take_across(next) && !take_joined(next)) break;
    }
    return end_;
  }

 private:
  bool take_mark(const Character& next) {
    if (!contains(kMarks, next.word_break)) return false;
    end_ += next.length;
    after_joiner_ = next.word_break == Zwj;
    if (last_ == WSegSpace) last_ = Other;  // spaces join only side by side
    return true;
  }

  // Takes a character from the middle of a word together with the letter or digit behind it.
  bool take_across(const Character& middle) {
    const uint32_t wanted = joined_across(last_, middle.word_break);
    if (wanted == 0) return false;
    for (size_t at = end_ + middle.length; at < text_.size();) {
      const Character next = character_at(text_, at);
      at += next.length;
      if (contains(kMarks, next.word_break)) continue;
      if (!contains(wanted, next.word_break)) return false;
      take_until(at, next.word_break);
      return true;
    }
    return false;
  }

  bool take_joined(const Character& next) {
    const bool joined =
        contains(joined_by(last_), next.word_break) || (after_joiner_ && next.is(kPictograph));
    if (!joined) return false;
    // Two regional indicators make a flag; a third one begins the next.
    const bool flag_is_full = last_ == RegionalIndicator && next.word_break == last_;
    take_until(end_ + next.length, flag_is_full ? Other : next.word_break);
    return true;
  }

  void take_until(size_t end, WordBreak last) {
    end_ = end;
    last_ = last;
    after_joiner_ = false;
  }

  std::string_view text_;
  size_t end_;
  WordBreak last_;  // the class of the last character that is no mark
  bool after_joiner_;
};

}  // namespace

bool is_alphanumeric(char32_t scalar) noexcept { return kCharacters[scalar].is(kAlphanumeric); }

std::string_view WordSegments::next() noexcept {
  if (rest_.empty()) return {};
  const std::string_view segment = rest_.substr(0, Segment(rest_).length());
  rest_.remove_prefix(segment.size());
  return segment;
}

std::string_view WordSegments::next_word() noexcept {
  while (!rest_.empty()) {
    rest_.remove_prefix(plain_gap_length(rest_));
    if (const size_t length = plain_word_length(rest_)) {
      const std::string_view word = rest_.substr(0, length);
      rest_.remove_prefix(length);
      return word;
    }
    if (const std::string_view segment = next(); is_word(segment)) return segment;
  }
  return {};
}

bool is_word(std::string_view segment) noexcept {
  while (!segment.empty()) {
    const Scalar scalar = decode_scalar(segment);
    if (is_alphanumeric(scalar.value)) return true;
    segment.remove_prefix(scalar.length);
  }
  return false;
}

}  // namespace vorlane
