#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace vorlane {

// One Unicode scalar value and the bytes it takes in UTF-8.
struct Scalar {
  char32_t value;
  uint32_t length;
};

inline constexpr char32_t kReplacementCharacter = 0xFFFD;

bool is_utf8(std::string_view bytes) noexcept;

// The first scalar value of a text that is not empty. Where the bytes are no UTF-8 it is U+FFFD, with the
// length of the longest part that could have begun a character.
Scalar decode_scalar(std::string_view text) noexcept;

void append_scalar(std::string& text, char32_t scalar);

// The bytes as text, each invalid sequence replaced by U+FFFD.
std::string to_utf8_lossy(std::string_view bytes);

// How many scalar values a valid text has.
size_t count_scalars(std::string_view text) noexcept;

// Without the characters of Unicode's White_Space property at both ends.
std::string_view trim_white_space(std::string_view text) noexcept;
bool is_white_space(char32_t scalar) noexcept;

}  // namespace vorlane
