#pragma once

#include <charconv>
#include <cstdint>
#include <optional>
#include <string_view>

#include "base/ascii.h"

namespace vorlane {

// Takes a text of dates and times apart from left to right.
class Scanner {
 public:
  explicit Scanner(std::string_view text) noexcept : rest_(text) {}

  bool at_end() const noexcept { return rest_.empty(); }
  std::string_view rest() const noexcept { return rest_; }
  char peek() const noexcept { return rest_.empty() ? '\0' : rest_.front(); }

  bool take(char expected) noexcept {
    if (rest_.empty() || rest_.front() != expected) return false;
    rest_.remove_prefix(1);
    return true;
  }
  // '+' or '-' as 1 or -1; none when there is no sign.
  std::optional<int> take_sign() noexcept {
    if (take('+')) return 1;
    if (take('-')) return -1;
    return std::nullopt;
  }
  void skip_spaces() noexcept {
    while (!rest_.empty() && std::string_view(" \t\n\f\r").find(rest_.front()) != std::string_view::npos)
      rest_.remove_prefix(1);
  }

  // The digits that come next, however many; empty when there are none.
  std::string_view take_digits() noexcept {
    const std::string_view digits = rest_.substr(0, count_digits(rest_.size()));
    rest_.remove_prefix(digits.size());
    return digits;
  }
  // At least `least` and at most `most` digits; whatever follows stays.
  std::optional<int> take_number(size_t least, size_t most) noexcept {
    const size_t count = count_digits(most);
    if (count < least) return std::nullopt;
    int number = 0;
    std::from_chars(rest_.data(), rest_.data() + count, number);
    rest_.remove_prefix(count);
    return number;
  }

  // The 1 to 9 digits of a fraction of a second, as nanoseconds.
  std::optional<int64_t> take_fraction() noexcept {
    const size_t count = count_digits(9);
    auto nanos = take_number(1, 9);
    if (!nanos) return std::nullopt;
    for (size_t i = count; i < 9; ++i) *nanos *= 10;
    return nanos;
  }

 private:
  size_t count_digits(size_t most) const noexcept {
    size_t count = 0;
    while (count < most && count < rest_.size() && is_ascii_digit(rest_[count])) ++count;
    return count;
  }

  std::string_view rest_;
};

}  // namespace vorlane
