#pragma once

#include <string_view>

namespace vorlane {

// Whether Unicode calls it alphabetic or a number of any kind.
bool is_alphanumeric(char32_t scalar) noexcept;

// Cuts a text at the default word boundaries of Unicode (UAX #29). Every byte belongs to one segment: spaces
// and punctuation are segments too. There is no dictionary behind it, so Thai or Chinese words are not told
// apart.
class WordSegments {
 public:
  explicit WordSegments(std::string_view text) noexcept : rest_(text) {}

  // Empty at the end of the text.
  std::string_view next() noexcept;

  // The next segment that is a word, likewise. Plain ASCII is passed several times as fast.
  std::string_view next_word() noexcept;

 private:
  std::string_view rest_;
};

// Whether a segment is a word: one with a letter or a digit in it.
bool is_word(std::string_view segment) noexcept;

}  // namespace vorlane
