#include "sql/fts/word_break.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <array>
#include <cstdint>

#include "base/ascii.h"
#include "base/utf8.h"

namespace vorlane {
namespace {

// Sets of word-break classes, one bit for each value of ICU's UWordBreakValues.
template <class... Kinds>
constexpr uint32_t set_of(Kinds... kinds) {
  return ((1U << kinds) | ...);
}
constexpr bool contains(uint32_t set, uint8_t kind) { return (set >> kind & 1) != 0; }

constexpr uint32_t kLineEnds = set_of(U_WB_CR, U_WB_LF, U_WB_NEWLINE);
constexpr uint32_t kLetters = set_of(U_WB_ALETTER, U_WB_HEBREW_LETTER);
constexpr uint32_t kMarks = set_of(U_WB_EXTEND, U_WB_FORMAT, U_WB_ZWJ);  // they belong to what they follow

constexpr uint8_t ascii_word_break(char c) {
  if (is_ascii_letter(c)) return U_WB_ALETTER;
  if (is_ascii_digit(c)) return U_WB_NUMERIC;
  switch (c) {
    case '\r':
      return U_WB_CR;
    case '\n':
      return U_WB_LF;
    case '\v':
    case '\f':
      return U_WB_NEWLINE;
    case ' ':
      return U_WB_WSEGSPACE;
    case '_':
      return U_WB_EXTENDNUMLET;
    case '"':
      return U_WB_DOUBLE_QUOTE;
    case '\'':
      return U_WB_SINGLE_QUOTE;
    case '.':
      return U_WB_MIDNUMLET;
    case ':':
      return U_WB_MIDLETTER;
    case ',':
    case ';':
      return U_WB_MIDNUM;
    default:
      return U_WB_OTHER;
  }
}

constexpr auto kAsciiWordBreak = [] {
  std::array<uint8_t, 128> table{};
  for (size_t i = 0; i < table.size(); ++i) table[i] = ascii_word_break(static_cast<char>(i));
  return table;
}();

struct Character {
  uint8_t kind;
  uint32_t length;
};

Character character_at(std::string_view text, size_t at) {
  const auto byte = static_cast<unsigned char>(text[at]);
  if (byte < kAsciiWordBreak.size()) return {kAsciiWordBreak[byte], 1};
  const Scalar scalar = decode_scalar(text.substr(at));
  const int kind = u_getIntPropertyValue(static_cast<UChar32>(scalar.value), UCHAR_WORD_BREAK);
  return {static_cast<uint8_t>(kind), scalar.length};
}

// The classes that continue a segment right after a character of this one.
constexpr uint32_t joined_by(uint8_t last) {
  switch (last) {
    case U_WB_ALETTER:
    case U_WB_NUMERIC:
      return kLetters | set_of(U_WB_NUMERIC, U_WB_EXTENDNUMLET);
    case U_WB_HEBREW_LETTER:
      return kLetters | set_of(U_WB_NUMERIC, U_WB_EXTENDNUMLET, U_WB_SINGLE_QUOTE);
    case U_WB_KATAKANA:
      return set_of(U_WB_KATAKANA, U_WB_EXTENDNUMLET);
    case U_WB_EXTENDNUMLET:
      return kLetters | set_of(U_WB_NUMERIC, U_WB_KATAKANA, U_WB_EXTENDNUMLET);
    case U_WB_REGIONAL_INDICATOR:
      return set_of(U_WB_REGIONAL_INDICATOR);
    case U_WB_WSEGSPACE:
      return set_of(U_WB_WSEGSPACE);
    default:
      return 0;
  }
}

// The classes of which one must follow for `middle`, such as the apostrophe of "don't", to continue a
// segment.
constexpr uint32_t joined_across(uint8_t last, uint8_t middle) {
  constexpr uint32_t kBoth = set_of(U_WB_MIDNUMLET, U_WB_SINGLE_QUOTE);
  if (contains(kLetters, last) && contains(kBoth | set_of(U_WB_MIDLETTER), middle)) return kLetters;
  if (last == U_WB_NUMERIC && contains(kBoth | set_of(U_WB_MIDNUM), middle)) return set_of(U_WB_NUMERIC);
  if (last == U_WB_HEBREW_LETTER && middle == U_WB_DOUBLE_QUOTE) return set_of(U_WB_HEBREW_LETTER);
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
  constexpr uint32_t kJoined = set_of(U_WB_ALETTER, U_WB_NUMERIC, U_WB_EXTENDNUMLET);
  constexpr uint32_t kMiddles = set_of(U_WB_MIDNUMLET, U_WB_SINGLE_QUOTE, U_WB_MIDLETTER, U_WB_MIDNUM);
  std::array<Plain, 256> table{};
  for (size_t i = 0; i < kAsciiWordBreak.size(); ++i)
    table[i] = contains(kJoined, kAsciiWordBreak[i])    ? Plain::Joined
               : contains(kMiddles, kAsciiWordBreak[i]) ? Plain::Middle
                                                        : Plain::Apart;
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

bool is_pictograph(std::string_view text) {
  const auto code = static_cast<UChar32>(decode_scalar(text).value);
  return u_hasBinaryProperty(code, UCHAR_EXTENDED_PICTOGRAPHIC);
}

// The first segment of a text, which grows until it meets a boundary. What lies before a boundary never
// decides about the next one.
class Segment {
 public:
  explicit Segment(std::string_view text) : text_(text) {
    const size_t run = ascii_word_length(text);
    const Character first = character_at(text, run > 0 ? run - 1 : 0);
    end_ = std::max<size_t>(run, first.length);
    last_ = first.kind;
    after_joiner_ = last_ == U_WB_ZWJ;
  }

  size_t length() {
    if (contains(kLineEnds, last_)) return text_.starts_with("\r\n") ? 2 : end_;
    while (end_ < text_.size()) {
      const Character next = character_at(text_, end_);
      if (!take_mark(next) && !take_across(next) && !take_joined(next)) break;
    }
    return end_;
  }

 private:
  bool take_mark(const Character& next) {
    if (!contains(kMarks, next.kind)) return false;
    end_ += next.length;
    after_joiner_ = next.kind == U_WB_ZWJ;
    if (last_ == U_WB_WSEGSPACE) last_ = U_WB_OTHER;  // spaces join only side by side
    return true;
  }

  // Takes a character from the middle of a word together with the letter or digit behind it.
  bool take_across(const Character& middle) {
    const uint32_t wanted = joined_across(last_, middle.kind);
    if (wanted == 0) return false;
    for (size_t at = end_ + middle.length; at < text_.size();) {
      const Character next = character_at(text_, at);
      at += next.length;
      if (contains(kMarks, next.kind)) continue;
      if (!contains(wanted, next.kind)) return false;
      take_until(at, next.kind);
      return true;
    }
    return false;
  }

  bool take_joined(const Character& next) {
    const bool joined =
        contains(joined_by(last_), next.kind) || (after_joiner_ && is_pictograph(text_.substr(end_)));
    if (!joined) return false;
    // Two regional indicators make a flag; a third one begins the next.
    const bool flag_is_full = last_ == U_WB_REGIONAL_INDICATOR && next.kind == last_;
    take_until(end_ + next.length, flag_is_full ? static_cast<uint8_t>(U_WB_OTHER) : next.kind);
    return true;
  }

  void take_until(size_t end, uint8_t last) {
    end_ = end;
    last_ = last;
    after_joiner_ = false;
  }

  std::string_view text_;
  size_t end_;
  uint8_t last_;  // the class of the last character that is no mark
  bool after_joiner_;
};

}  // namespace

bool is_alphanumeric(char32_t scalar) noexcept {
  if (scalar < 0x80)
    return is_ascii_letter(static_cast<char>(scalar)) || is_ascii_digit(static_cast<char>(scalar));
  const auto code = static_cast<UChar32>(scalar);
  return u_hasBinaryProperty(code, UCHAR_ALPHABETIC) || (U_GET_GC_MASK(code) & U_GC_N_MASK) != 0;
}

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
