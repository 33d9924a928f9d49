#include "cli/layout/display_width.h"

#include <unicode/uchar.h>

#include <algorithm>

#include "base/quote.h"
#include "base/utf8.h"

namespace vorlane {
namespace {

constexpr size_t kTabStop = 8;
constexpr char32_t kSoftHyphen = 0xAD;  // a format character, but terminals show it

// The vowels and final consonants of Hangul join the letter before them.
bool joins_syllable(UChar32 scalar) {
  const int type = u_getIntPropertyValue(scalar, UCHAR_HANGUL_SYLLABLE_TYPE);
  return type == U_HST_VOWEL_JAMO || type == U_HST_TRAILING_JAMO;
}

}  // namespace

size_t display_width(char32_t scalar) noexcept {
  if (scalar <= kSoftHyphen) return 1;
  const auto character = static_cast<UChar32>(scalar);
  if ((U_GET_GC_MASK(character) & (U_GC_MN_MASK | U_GC_ME_MASK | U_GC_CF_MASK)) != 0 ||
      joins_syllable(character))
    return 0;
  const int width = u_getIntPropertyValue(character, UCHAR_EAST_ASIAN_WIDTH);
  return width == U_EA_WIDE || width == U_EA_FULLWIDTH ? 2 : 1;
}

size_t display_width(std::string_view line) noexcept {
  size_t width = std::ranges::find_if(line, [](unsigned char byte) { return byte >= 0x80; }) - line.begin();
  for (line.remove_prefix(width); !line.empty();) {
    const Scalar next = decode_scalar(line);
    width += display_width(next.value);
    line.remove_prefix(next.length);
  }
  return width;
}

std::string to_printable(std::string_view text) {
  std::string printable;
  for (;;) {
    const size_t end = text.find_first_of("\t\n");
    const std::string piece = escape_controls(text.substr(0, end));
    printable += piece;
    if (end == std::string_view::npos) return printable;
    if (text[end] == '\t') {
      printable.append(kTabStop - display_width(piece) % kTabStop, ' ');
    } else {
      printable += '\n';
    }
    text.remove_prefix(end + 1);
  }
}

}  // namespace vorlane
