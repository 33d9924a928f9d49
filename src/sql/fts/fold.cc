#include "sql/fts/fold.h"

#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>

#include <algorithm>

#include "base/ascii.h"
#include "base/characters.h"
#include "base/eager.h"
#include "base/error.h"
#include "base/utf8.h"

namespace vorlane {
namespace {

constexpr size_t kPiece = unless_eager(64 << 10, 8);
constexpr size_t kLongestPiece = 1 << 30;  // ICU counts in 32 bits
constexpr size_t kLongestRunOfMarks = 256;

void check_icu(UErrorCode status) { VORLANE_CHECK(U_SUCCESS(status), u_errorName(status)); }

icu::StringPiece icu_view(std::string_view text) { return {text.data(), static_cast<int32_t>(text.size())}; }

// Takes the characters from the text before the first one that is not `wanted`.
template <class Wanted>
std::string_view take_while(std::string_view& text, Wanted wanted) {
  size_t end = 0;
  while (end < text.size()) {
    const Character next = character_at(text, end);
    if (!wanted(next)) break;
    end += next.length;
  }
  const std::string_view taken = text.substr(0, end);
  text.remove_prefix(end);
  return taken;
}

bool begins_with_cased_letter(std::string_view text) {
  take_while(text, [](const Character& next) { return next.is(kCaseIgnorable); });
  return !text.empty() && character_at(text, 0).is(kCased);
}

// Every version of ICU says the same, for a capital letter keeps its small one.
std::string lower_case_of(char32_t capital) {
  std::string lower;
  append_scalar(lower, static_cast<char32_t>(u_tolower(static_cast<UChar32>(capital))));
  if (capital == U'İ') lower += "\u0307";
  return lower;
}

template <class Bytes>
void append_lower_case(std::string_view text, Bytes& out) {
  const auto append = [&](std::string_view more) { out.insert(out.end(), more.begin(), more.end()); };
  size_t begin = 0;      // of what is still to be appended
  bool in_word = false;  // whether a cased letter stands before, perhaps with marks behind it
  for (size_t at = 0; at < text.size();) {
    const Character next = character_at(text, at);
    const size_t end = at + next.length;
    if (next.is(kCapital)) {
      append(text.substr(begin, at - begin));
      const bool is_final = next.scalar == U'Σ' && in_word && !begins_with_cased_letter(text.substr(end));
      append(is_final ? "ς" : lower_case_of(next.scalar));
      begin = end;
    }
    if (!next.is(kCaseIgnorable)) in_word = next.is(kCased);
    at = end;
  }
  append(text.substr(begin));
}

const icu::Normalizer2& nfkc() {
  UErrorCode status = U_ZERO_ERROR;
  const icu::Normalizer2* normalizer = icu::Normalizer2::getNFKCInstance(status);
  check_icu(status);
  return *normalizer;
}

// ICU orders a run of marks in quadratic time, so one that no language has is cut. And it does not see newer
// characters, for which not all of its versions have the same.
void append_normalized(std::string_view text, std::string& out, const CancelFlag* cancel) {
  const icu::Normalizer2& normalizer = nfkc();
  icu::StringByteSink<std::string> sink(&out);
  while (!text.empty()) {
    poll_cancel(cancel);
    size_t marks = 0;
    const std::string_view known = take_while(text, [&](const Character& next) {
      const bool may_join = next.scalar >= 0x300 && next.word_break != WordBreak::Other;
      const bool is_mark = may_join && !normalizer.hasBoundaryBefore(static_cast<UChar32>(next.scalar));
      marks = is_mark ? marks + 1 : 0;
      return marks <= kLongestRunOfMarks && !next.is(kNewer);
    });
    UErrorCode status = U_ZERO_ERROR;
    normalizer.normalizeUTF8(0, icu_view(known), sink, nullptr, status);
    check_icu(status);
    out += take_while(text, [](const Character& next) { return next.is(kNewer); });
  }
}

// Whether the text before this character and the text from it on fold as they would together. Spaces, plain
// digits and ideographs are such places. Letters are not, for accents join them and a sigma looks at its
// neighbours, nor are signs beyond ASCII: normalized, some are letters.
bool stands_apart(const Character& character) {
  if (character.scalar < 0x80) return !character.is(kCased) && !character.is(kCaseIgnorable);
  const bool is_ideograph = character.word_break == WordBreak::Other && character.is(kAlphanumeric);
  return character.word_break == WordBreak::WSegSpace || character.word_break == WordBreak::Newline ||
         (is_ideograph && !character.is(kCaseIgnorable));
}

// The length of the first part that can be folded by itself.
size_t first_piece(std::string_view text) {
  size_t end = std::min(text.size(), kPiece);
  while (end < text.size() && end < kLongestPiece) {
    const Character next = character_at(text, end);  // U+FFFD at first, if `end` lies inside a character
    if (stands_apart(next)) break;
    end += next.length;
  }
  return end;
}

// Appends piece after piece; `append_folded` gets those that are not plain ASCII.
template <class AppendFolded>
std::string fold_pieces(std::string_view text, const CancelFlag* cancel, AppendFolded append_folded) {
  std::string folded;
  folded.reserve(text.size());
  while (!text.empty()) {
    poll_cancel(cancel);
    const std::string_view piece = text.substr(0, first_piece(text));
    text.remove_prefix(piece.size());
    if (is_ascii(piece)) {
      const auto begin = folded.insert(folded.end(), piece.begin(), piece.end());
      std::transform(begin, folded.end(), begin, to_ascii_lower);
    } else {
      append_folded(piece, folded);
    }
  }
  return folded;
}

}  // namespace

std::string lower_case(std::string_view text) {
  return fold_pieces(text, nullptr, append_lower_case<std::string>);
}

void lower_case_secret(std::string_view word, SecretBytes& lower) {
  if (is_ascii(word)) {
    lower.resize(word.size());
    std::ranges::transform(word, lower.begin(), to_ascii_lower);
  } else {
    lower.clear();
    append_lower_case(word, lower);
  }
}

void replace_each(std::string& text, std::string_view part, char plain) {
  size_t end = 0, begin = 0;  // of what is done, and of what is still to be moved behind it
  for (size_t next; (next = text.find(part, begin)) != std::string::npos; begin = next + part.size()) {
    std::copy(text.begin() + begin, text.begin() + next, text.begin() + end);
    end += next - begin;
    text[end++] = plain;
  }
  text.erase(end, begin - end);
}

std::string normalize_text(std::string_view text, const CancelFlag* cancel) {
  std::string normalized;
  for (size_t length; !text.empty(); text.remove_prefix(length)) {
    length = first_piece(text);
    append_normalized(text.substr(0, length), normalized, cancel);
  }
  return normalized;
}

std::string fold_text(std::string_view text, const CancelFlag* cancel) {
  std::string normalized;
  return fold_pieces(text, cancel, [&](std::string_view piece, std::string& folded) {
    normalized.clear();
    append_normalized(piece, normalized, cancel);
    replace_each(normalized, kTypographicApostrophe, '\'');
    append_lower_case(normalized, folded);
  });
}

}  // namespace vorlane
