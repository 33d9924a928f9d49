#pragma once

#include <bitset>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/cancel.h"
#include "sql/fts/word_break.h"

namespace vorlane {

// How text becomes lexemes. The number is stored with an index.
enum class TsConfig : uint8_t {
  Simple,   // words in lower case
  English,  // without stop words, and reduced to their stems
};

// The configuration of a name such as "english"; fails with `Unsupported`.
TsConfig parse_ts_config(std::string_view name);

inline constexpr size_t kMaxLexemeBytes = 65'535;
inline constexpr uint16_t kMaxTokenPosition = 16'384;  // every later word has it too

// Fails with `InvalidValue` when a lexeme of this many bytes is too long.
void check_lexeme_length(size_t length);

// One word of a text.
struct FtsToken {
  std::string_view lexeme;
  uint16_t position;  // its number among the words of the text, stop words included
};

// Some bytes with which words begin. A lexeme begins as its word does.
using FirstBytes = std::bitset<256>;

// Goes through the words of a text, leaving out the stop words. Owns the bytes of every lexeme it returned.
class FtsTokenizer {
 public:
  // `wanted` says that nobody looks at words that begin otherwise.
  FtsTokenizer(TsConfig config, std::string_view text, const CancelFlag* cancel,
               const FirstBytes& wanted = FirstBytes().set());
  FtsTokenizer(const FtsTokenizer&) = delete;
  FtsTokenizer& operator=(const FtsTokenizer&) = delete;

  // Nothing at the end of the text. Fails with `InvalidValue` on a lexeme that is too long.
  std::optional<FtsToken> next();

 private:
  bool is_unwanted(std::string_view word) const noexcept;
  uint16_t take_position();

  const TsConfig config_;
  const FirstBytes wanted_;
  std::string text_;  // in the form in which words are compared; stems overwrite their words
  WordSegments segments_;
  CancelTicker ticker_;
  uint16_t position_ = 0;
};

// The lexeme of one word, which is taken as it stands, whatever punctuation it holds. None for a stop word.
std::optional<std::string> lexize_word(TsConfig config, std::string_view word);

}  // namespace vorlane
