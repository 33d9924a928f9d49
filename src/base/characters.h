#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "base/utf8.h"

namespace vorlane {

// What Unicode 15.0, of 2022, says of each character, as far as words depend on it. Later versions add
// characters and say other things of some. But an index holds words that another system may have found: so
// this never changes, and no library is asked instead.

// How a character takes part in the default word boundaries (UAX #29). CR and LF count as Newline, and Format
// as Extend.
enum class WordBreak : uint8_t {
  Other,
  ALetter,
  HebrewLetter,
  Katakana,
  Numeric,
  ExtendNumLet,
  MidLetter,
  MidNum,
  MidNumLet,
  SingleQuote,
  DoubleQuote,
  Extend,
  Zwj,
  WSegSpace,
  Newline,
  RegionalIndicator,
};

enum CharacterTrait : uint8_t {
  kAlphanumeric = 1,   // alphabetic, or a number of any kind
  kCased = 2,          // a capital or small letter
  kCapital = 4,        // has another character as its lower case
  kCaseIgnorable = 8,  // such as accents and apostrophes: who looks for a cased letter looks past them
  kPictograph = 16,    // continues a segment behind a ZWJ
  kNewer = 32,         // not in Unicode 15.0
};

struct CharacterKind {
  WordBreak word_break;
  uint8_t traits;

  constexpr bool is(CharacterTrait trait) const noexcept { return (traits & trait) != 0; }
};

// The kinds of all characters, in blocks. Long runs of one kind share theirs.
struct CharacterTable {
  static constexpr size_t kBlock = 128;

  std::array<uint16_t, 0x110000 / kBlock> places;  // of the blocks
  std::array<std::array<CharacterKind, kBlock>, 349> blocks;

  constexpr CharacterKind operator[](char32_t scalar) const noexcept {
    return blocks[places[scalar / kBlock]][scalar % kBlock];
  }
};

extern const CharacterTable kCharacters;

struct Character : CharacterKind {
  char32_t scalar;
  uint32_t length;  // in bytes
};

inline Character character_at(std::string_view text, size_t at) noexcept {
  const auto byte = static_cast<unsigned char>(text[at]);
  const Scalar scalar = byte < 0x80 ? Scalar{byte, 1} : decode_scalar(text.substr(at));
  return {kCharacters[scalar.value], scalar.value, scalar.length};
}

}  // namespace vorlane
