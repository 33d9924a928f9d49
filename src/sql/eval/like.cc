#include "sql/eval/like.h"

#include <fmt/format.h>

#include <optional>

#include "base/ascii.h"
#include "base/cancel.h"
#include "base/utf8.h"
#include "sql/value/sql_error.h"
#include "sql/value/type_mismatch.h"

namespace vorlane {
namespace {

constexpr size_t kMaxPatternLength = 10'000;  // in characters; bounds the work

size_t character_length(std::string_view text, size_t at) noexcept {
  return static_cast<unsigned char>(text[at]) < 0x80 ? 1 : decode_scalar(text.substr(at)).length;
}

// The matcher steps through bytes: a character matches when its bytes do, and folding changes single bytes
// only.
class Matcher {
 public:
  Matcher(std::string_view text, std::string_view pattern, std::string_view escape, const CancelFlag* cancel)
      : text_(text), pattern_(pattern), escape_(escape), ticker_(cancel) {}

  bool matches() {
    while (t_ < text_.size()) {
      ticker_.tick();
      if (!step() && !go_back()) return false;
    }
    while (p_ < pattern_.size() && pattern_[p_] == '%') ++p_;
    return p_ == pattern_.size();
  }

 private:
  // Matches the pattern's next element at this place of the text.
  bool step() {
    if (p_ == pattern_.size()) return false;
    if (!escape_.empty() && pattern_.substr(p_).starts_with(escape_) && p_ + escape_.size() < pattern_.size())
      return take_character(p_ + escape_.size());
    if (pattern_[p_] == '%') {
      after_wildcard_ = ++p_;
      swallowed_to_ = t_;
      return true;
    }
    if (pattern_[p_] == '_') {
      ++p_;
      t_ += character_length(text_, t_);
      return true;
    }
    return take_character(p_);
  }

  // Matches one character of the pattern as it stands.
  bool take_character(size_t at) {
    const size_t length = character_length(pattern_, at);
    if (!equals_ignore_case(text_.substr(t_, length), pattern_.substr(at, length))) return false;
    p_ = at + length;
    t_ += length;
    return true;
  }

  // Lets the last '%' take one more character. False when there was none.
  bool go_back() {
    if (!after_wildcard_) return false;
    swallowed_to_ += character_length(text_, swallowed_to_);
    t_ = swallowed_to_;
    p_ = *after_wildcard_;
    return true;
  }

  const std::string_view text_, pattern_, escape_;
  CancelTicker ticker_;
  size_t t_ = 0, p_ = 0;
  std::optional<size_t> after_wildcard_;
  size_t swallowed_to_ = 0;
};

void expect_text(const Value& value) {
  if (value.tag() != ValueTag::Text) throw type_mismatch("TEXT", value);
}

std::string_view checked_escape(const Value& escape) {
  if (escape.tag() != ValueTag::Text) throw SqlError(SqlError::TypeMismatch, "TEXT", "non-text");
  if (count_scalars(escape.as_text()) != 1)
    throw SqlError(SqlError::InvalidValue, "ESCAPE must be a single character");
  return escape.as_text();
}

}  // namespace

Value eval_like(const Value& text, const Value& pattern, const Value* escape, bool negated,
                const CancelFlag* cancel) {
  if (text.is_null() || pattern.is_null()) return Value();
  expect_text(text);
  expect_text(pattern);
  if (pattern.as_text().size() > kMaxPatternLength)
    if (const size_t length = count_scalars(pattern.as_text()); length > kMaxPatternLength)
      throw SqlError(SqlError::InvalidValue,
                     fmt::format("LIKE pattern too long ({} chars, max {})", length, kMaxPatternLength));
  if (escape != nullptr && escape->is_null()) return Value();
  const std::string_view escape_text = escape != nullptr ? checked_escape(*escape) : "";
  return Value::boolean(Matcher(text.as_text(), pattern.as_text(), escape_text, cancel).matches() != negated);
}

}  // namespace vorlane
