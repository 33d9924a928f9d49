#pragma once

#include <string>
#include <string_view>

namespace vorlane {

// The escape sequences that colour a piece of text.
struct Paint {
  std::string apply(std::string_view text) const { return std::string(before).append(text).append(after); }

  std::string_view before, after;
};

inline constexpr Paint kCommandPaint = {"\x1b[1m\x1b[33m", "\x1b[39m\x1b[0m"};  // bold yellow
inline constexpr Paint kKeywordPaint = {"\x1b[1m\x1b[34m", "\x1b[39m\x1b[0m"};  // bold blue
inline constexpr Paint kErrorPaint = {"\x1b[1m\x1b[31m", "\x1b[39m\x1b[0m"};    // bold red
inline constexpr Paint kStringPaint = {"\x1b[32m", "\x1b[39m"};                 // green
inline constexpr Paint kNumberPaint = {"\x1b[36m", "\x1b[39m"};                 // cyan

}  // namespace vorlane
