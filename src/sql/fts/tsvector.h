#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/byte_order.h"
#include "base/cancel.h"
#include "sql/fts/lexeme_groups.h"

namespace vorlane {

// A TSVECTOR is a flags byte, the number of lexemes in 4 bytes, and the lexemes in byte order. Each has its
// length in 2 bytes, its bytes, the number of its position words in 2 bytes, and the words. All numbers are
// little-endian.
inline constexpr size_t kTsVectorHeaderSize = 5;
inline constexpr uint8_t kPositionOverflow = 1;  // in the flags: an occurrence had no position that fits

// A position word says where a lexeme stands, from 1 in the low 14 bits, and how much that counts: the weight
// is 3 for A, 2 for B, 1 for C and 0 for D.
inline constexpr uint16_t kMaxPosition = 0x3FFF;
inline constexpr size_t kMaxPositions = 255;  // of one lexeme

constexpr uint16_t make_position_word(uint16_t position, uint8_t weight) noexcept {
  return static_cast<uint16_t>(weight << 14 | position);
}
constexpr uint16_t position_of(uint16_t word) noexcept { return word & kMaxPosition; }
constexpr uint8_t weight_of(uint16_t word) noexcept { return static_cast<uint8_t>(word >> 14); }

// The order of words within a lexeme: by position, then by weight.
constexpr bool position_word_less(uint16_t a, uint16_t b) noexcept {
  return std::rotl(a, 2) < std::rotl(b, 2);
}

// Position words as they lie in stored bytes.
class PositionWords {
 public:
  PositionWords() = default;
  explicit PositionWords(std::string_view bytes) noexcept : bytes_(bytes) {}

  std::string_view bytes() const noexcept { return bytes_; }
  size_t size() const noexcept { return bytes_.size() / sizeof(uint16_t); }
  bool empty() const noexcept { return size() == 0; }
  uint16_t operator[](size_t i) const noexcept {
    return load_le<uint16_t>(bytes_.data() + i * sizeof(uint16_t));
  }

 private:
  std::string_view bytes_;
};

// One lexeme of a document, a view of its bytes.
struct DocEntry {
  std::string_view lexeme;
  PositionWords positions;
};

// Reads the lexemes of a TSVECTOR one by one. Both functions fail with `InvalidValue` on bytes that are none;
// whether the lexemes are in order is not looked at.
class TsVectorReader {
 public:
  explicit TsVectorReader(std::string_view bytes);

  // Nothing after the last one.
  std::optional<DocEntry> next_lexeme();

 private:
  uint32_t left_;
  std::string_view rest_;
};

// Collects the lexemes of a document in any order. It keeps views: their bytes must live until it is encoded.
class TsVector {
 public:
  // An occurrence without a position from 1 to kMaxPosition leaves the lexeme, and a mark in the flags.
  void add_position(std::string_view lexeme, uint16_t position, uint8_t weight);

  // Makes sure that the document has the lexeme, be it without a position.
  void add_lexeme(std::string_view lexeme) { groups_.add(lexeme); }

  // The stored form. Of more than kMaxPositions occurrences of a lexeme it has those that were added first.
  std::string encode(const CancelFlag* cancel);

 private:
  uint8_t flags_ = 0;
  LexemeGroups groups_;
};

// The lexemes of both documents with their positions as they are.
std::string tsvector_concat(std::string_view left, std::string_view right, const CancelFlag* cancel);

// Such as 'cat':1A,5 'dog':3. Fails with `InvalidValue`.
std::string tsvector_to_text(std::string_view bytes, const CancelFlag* cancel);

// The same for displays, where a damaged value is shown as such.
std::string tsvector_display_text(std::string_view bytes);

}  // namespace vorlane
