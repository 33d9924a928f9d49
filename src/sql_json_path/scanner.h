#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/ascii.h"
#include "base/text.h"

namespace vorlane {

// Letters, digits, underscores and everything beyond ASCII make up names.
constexpr bool is_in_path_word(char c) noexcept {
  return is_ascii_letter(c) || is_ascii_digit(c) || c == '_' || static_cast<unsigned char>(c) >= 0x80;
}

// Takes the text of a path apart. What a function does not find it leaves where it is.
class PathScanner {
 public:
  explicit PathScanner(std::string_view text) noexcept : text_(text) {}

  std::string_view text() const noexcept { return text_; }
  size_t offset() const noexcept { return offset_; }
  void go_to(size_t offset) noexcept { offset_ = offset; }
  bool at_end() const noexcept { return offset_ == text_.size(); }

  void skip_space() noexcept;

  // A punctuation mark or a word, whatever follows it: the second form in any letter case.
  bool take(std::string_view token) noexcept;
  bool take_word(std::string_view word) noexcept;

  std::optional<Text> take_identifier();

  // The content of a text in double quotes.
  std::optional<Text> take_string();

  // A number without sign in its plain decimal form.
  std::optional<Text> take_number();

  // An integer, as an argument of a method. What is beyond 64 bits gives the nearest that there is.
  std::optional<int64_t> take_integer();
  std::optional<int64_t> take_signed_integer();

  // Decimal digits that fit into 32 bits.
  std::optional<uint32_t> take_depth() noexcept;

 private:
  char peek(size_t ahead = 0) const noexcept {
    return offset_ + ahead < text_.size() ? text_[offset_ + ahead] : '\0';
  }
  std::string_view since(size_t start) const noexcept { return text_.substr(start, offset_ - start); }

  bool take_digits(int base) noexcept;
  bool skip_integer() noexcept;
  bool skip_number() noexcept;

  std::string_view text_;
  size_t offset_ = 0;
};

}  // namespace vorlane
