#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/ascii.h"
#include "base/cancel.h"
#include "base/secret.h"
#include "base/utf8.h"
#include "json/error.h"
#include "json/string_scan.h"

namespace vorlane {

// How many arrays and objects may lie in one another, in texts and wherever a document is made.
inline constexpr int kMaxJsonDepth = 127;

// Reads one JSON text in one pass and tells a handler what it meets, in the order of the text:
//   null() boolean(bool) number(digits) string(text)
//   begin_array() end_array(size_t elements) begin_object() key(text) end_object(size_t members)
// The texts are valid UTF-8 and live until the handler returns.
template <class Handler>
class JsonParser {
 public:
  // A flag, where there is one, is polled at least every 8 KiB.
  JsonParser(std::string_view text, Handler& handler, const CancelFlag* cancel)
      : begin_(text.data()),
        end_(text.data() + text.size()),
        next_(begin_),
        poll_at_(cancel == nullptr ? end_ : begin_),
        cancel_(cancel),
        handler_(handler) {}

  // Why the text is no JSON, or nothing when it is.
  std::optional<JsonError> parse() {
    if (!read_value()) return fault_;
    skip_space();
    if (next_ != end_) fail("trailing characters");
    return fault_;
  }

 private:
  static constexpr ptrdiff_t kPollInterval = 8192;

  // How an array or an object ends, and what is said when it does not.
  struct Bracket {
    char close;
    std::string_view at_end_of_text;
    std::string_view neither_comma_nor_close;
  };
  static constexpr Bracket kArray = {']', "EOF while parsing a list", "expected `,` or `]`"};
  static constexpr Bracket kObject = {'}', "EOF while parsing an object", "expected `,` or `}`"};
  static constexpr std::string_view kStringEnds = "EOF while parsing a string";
  static constexpr std::string_view kValueEnds = "EOF while parsing a value";

  enum Step : uint8_t { Item, Closed, Fault };

  bool read_value() {
    skip_space();
    if (next_ >= poll_at_) [[unlikely]] {
      if (next_ == end_) return fail(kValueEnds);
      poll();
    }
    switch (*next_) {
      case '"':
        if (!read_string()) return false;
        handler_.string(string_);
        return true;
      case '{':
        return read_object();
      case '[':
        return read_array();
      case 't':
        if (!read_word("true")) return false;
        handler_.boolean(true);
        return true;
      case 'f':
        if (!read_word("false")) return false;
        handler_.boolean(false);
        return true;
      case 'n':
        if (!read_word("null")) return false;
        handler_.null();
        return true;
      default:
        return read_number();
    }
  }

  bool read_array() {
    if (!open_bracket()) return false;
    handler_.begin_array();
    for (size_t count = 0;; ++count) {
      const Step step = next_item(kArray, count == 0);
      if (step == Closed) {
        handler_.end_array(count);
        return true;
      }
      if (step == Fault || !read_value()) return false;
    }
  }

  bool read_object() {
    if (!open_bracket()) return false;
    handler_.begin_object();
    for (size_t count = 0;; ++count) {
      const Step step = next_item(kObject, count == 0);
      if (step == Closed) {
        handler_.end_object(count);
        return true;
      }
      if (step == Fault || !read_key() || !read_value()) return false;
    }
  }

  bool open_bracket() {
    if (depth_ == kMaxJsonDepth) return fail("recursion limit exceeded");
    ++depth_;
    ++next_;
    return true;
  }

  // Goes to the next element or member, over the comma before it, or past the closing bracket.
  Step next_item(const Bracket& bracket, bool first) {
    skip_space();
    if (next_ == end_) return fail(bracket.at_end_of_text), Fault;
    if (*next_ == bracket.close) {
      --depth_;
      ++next_;
      return Closed;
    }
    if (first) return Item;
    if (*next_ != ',') return fail(bracket.neither_comma_nor_close), Fault;
    ++next_;
    skip_space();
    if (at(bracket.close)) return fail("trailing comma"), Fault;
    return Item;
  }

  bool read_key() {
    if (next_ == end_) return fail(kValueEnds);
    if (*next_ != '"') return fail("key must be a string");
    if (!read_string()) return false;
    handler_.key(string_);
    skip_space();
    if (next_ == end_) return fail(kObject.at_end_of_text);
    if (*next_ != ':') return fail("expected `:`");
    ++next_;
    return true;
  }

  bool read_word(std::string_view word) {
    if (std::string_view(next_, end_).starts_with(word)) {
      next_ += word.size();
      return true;
    }
    for (const char letter : word) {
      if (next_ == end_) return fail(kValueEnds);
      if (*next_ != letter) break;
      ++next_;
    }
    return fail("expected ident");
  }

  bool read_number() {
    const char* begin = next_;
    if (*next_ == '-')
      ++next_;
    else if (!is_ascii_digit(*next_))
      return fail("expected value");

    if (at('0')) {
      ++next_;
      if (next_ != end_ && is_ascii_digit(*next_)) return fail("invalid number");
    } else if (!skip_digits()) {
      return false;
    }
    if (at('.')) {
      ++next_;
      if (!skip_digits()) return false;
    }
    if (at('e') || at('E')) {
      ++next_;
      if (at('+') || at('-')) ++next_;
      if (!skip_digits()) return false;
    }
    handler_.number(std::string_view(begin, next_));
    return true;
  }

  // At least one digit.
  bool skip_digits() {
    if (next_ == end_) return fail(kValueEnds);
    if (!is_ascii_digit(*next_)) return fail("invalid number");
    const char* next = next_ + 1;
    while (next != end_ && is_ascii_digit(*next)) ++next;
    next_ = next;
    return true;
  }

  // Leaves the text of the string that begins here in `string_`, escapes decoded.
  bool read_string() {
    const char* begin = ++next_;
    uint64_t high_bits = 0;
    skip_plain(high_bits);
    if (at('"')) {
      string_ = std::string_view(begin, next_);
    } else {
      unescaped_.assign(begin, next_);
      if (!read_escaped(high_bits)) return false;
      string_ = view(unescaped_);
    }
    if (high_bits != 0 && !is_utf8(string_)) return fail("invalid unicode code point");
    ++next_;
    return true;
  }

  // Appends the rest of a string, up to its closing quote, to `unescaped_`.
  bool read_escaped(uint64_t& high_bits) {
    while (!at('"')) {
      if (next_ == end_) return fail(kStringEnds);
      if (*next_ != '\\') return fail("control character (\\u0000-\\u001F) found while parsing a string");
      if (!read_escape()) return false;
      const char* begin = next_;
      skip_plain(high_bits);
      keep(std::string_view(begin, next_));
    }
    return true;
  }

  bool read_escape() {
    constexpr std::string_view kLetters = "\"\\/bfnrt";
    constexpr std::string_view kMeanings = "\"\\/\b\f\n\r\t";
    if (++next_ == end_) return fail(kStringEnds);
    const size_t letter = kLetters.find(*next_);
    if (letter == std::string_view::npos && *next_ != 'u') return fail("invalid escape");
    ++next_;
    if (letter == std::string_view::npos) return read_unicode_escape();
    unescaped_.push_back(kMeanings[letter]);
    return true;
  }

  // The four digits after \u, and the second half of the pair when they are the first of one.
  bool read_unicode_escape() {
    constexpr std::string_view kLone = "lone leading surrogate in hex escape";
    const auto in_block = [](char32_t unit, char32_t first) { return unit >= first && unit < first + 0x400; };
    char32_t scalar = 0;
    if (!read_hex(scalar)) return false;
    if (in_block(scalar, 0xDC00)) return fail_at(next_ - 1, kLone);
    if (in_block(scalar, 0xD800)) {
      for (const char expected : {'\\', 'u'}) {
        if (next_ == end_) return fail(kStringEnds);
        if (*next_ != expected) return fail("unexpected end of hex escape");
        ++next_;
      }
      char32_t low = 0;
      if (!read_hex(low)) return false;
      if (!in_block(low, 0xDC00)) return fail_at(next_ - 1, kLone);
      scalar = 0x10000 + ((scalar - 0xD800) << 10) + (low - 0xDC00);
    }
    std::string character;
    append_scalar(character, scalar);
    keep(character);
    return true;
  }

  bool read_hex(char32_t& unit) {
    for (int i = 0; i < 4; ++i, ++next_) {
      if (next_ == end_) return fail(kStringEnds);
      const char digit = to_ascii_lower(*next_);
      if (is_ascii_digit(digit))
        unit = unit << 4 | (digit - '0');
      else if (digit >= 'a' && digit <= 'f')
        unit = unit << 4 | (digit - 'a' + 10);
      else
        return fail("invalid escape");
    }
    return true;
  }

  // Goes to the next byte that does not stand for itself in a string, or to the end.
  void skip_plain(uint64_t& high_bits) {
    while (end_ - next_ > kPollInterval) {
      const char* piece_end = next_ + kPollInterval;
      next_ = find_json_special(next_, piece_end, high_bits);
      if (next_ != piece_end) return;
      poll_cancel(cancel_);
    }
    next_ = find_json_special(next_, end_, high_bits);
  }

  void keep(std::string_view bytes) { unescaped_.insert(unescaped_.end(), bytes.begin(), bytes.end()); }

  void skip_space() {
    const char* next = next_;
    while (next != end_ && (*next == ' ' || *next == '\n' || *next == '\r' || *next == '\t')) ++next;
    next_ = next;
  }

  bool at(char byte) const { return next_ != end_ && *next_ == byte; }

  void poll() {
    poll_cancel(cancel_);
    poll_at_ = next_ + std::min(end_ - next_, kPollInterval);
  }

  bool fail(std::string_view reason) { return fail_at(next_, reason); }
  bool fail_at(const char* place, std::string_view reason) {
    fault_ = locate_json_error(std::string_view(begin_, end_), place - begin_, reason);
    return false;
  }

  const char* begin_;
  const char* end_;
  const char* next_;
  const char* poll_at_;  // `end_` when there is no flag
  const CancelFlag* cancel_;
  Handler& handler_;
  int depth_ = 0;
  std::string_view string_;  // the last string or key
  SecretBytes unescaped_;    // where it lies when it had escapes
  std::optional<JsonError> fault_;
};

}  // namespace vorlane
