#include "sql/eval/like.h"

#include <fmt/format.h>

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
  Matcher(std::string_view text, const LikePattern& pattern, CancelTicker& ticker)
      : text_(text), pattern_(pattern.text), escape_(pattern.escape), ticker_(ticker) {}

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
    if (is_at_escape()) return take_character(p_ + escape_.size());
    if (pattern_[p_] == '%') {
      after_wildcard_ = ++p_;
      swallow_to(t_);
      return true;
    }
    if (pattern_[p_] == '_') {
      ++p_;
      t_ += character_length(text_, t_);
      return true;
    }
    return take_character(p_);
  }

  bool is_at_escape() const {
    return !escape_.empty() && pattern_.substr(p_).starts_with(escape_) &&
           p_ + escape_.size() < pattern_.size();
  }

  // Lets the last '%' take the text up to this place, and on to the first where what follows it may match.
  void swallow_to(size_t place) {
    if (p_ == pattern_.size()) {
      place = text_.size();
    } else if (pattern_[p_] != '%' && pattern_[p_] != '_' && !is_at_escape()) {
      const char lower = to_ascii_lower(pattern_[p_]), upper = to_ascii_upper(lower);
      while (place < text_.size() && text_[place] != lower && text_[place] != upper) ++place;
    }
    t_ = swallowed_to_ = place;
  }

  // Matches one character of the pattern as it stands.
  bool take_character(size_t at) {
    const size_t length = character_length(pattern_, at);
    const bool is_same = length == 1 ? to_ascii_lower(text_[t_]) == to_ascii_lower(pattern_[at])
                                     : text_.substr(t_, length) == pattern_.substr(at, length);
    if (!is_same) return false;
    p_ = at + length;
    t_ += length;
    return true;
  }

  // Lets the last '%' take one more character. False when there was none.
  bool go_back() {
    if (!after_wildcard_) return false;
    p_ = *after_wildcard_;
    swallow_to(swallowed_to_ + character_length(text_, swallowed_to_));
    return true;
  }

  const std::string_view text_, pattern_, escape_;
  CancelTicker& ticker_;
  size_t t_ = 0, p_ = 0;
  std::optional<size_t> after_wildcard_;
  size_t swallowed_to_ = 0;
};

void expect_text(const Value& value) {
  if (value.tag() != ValueTag::Text) throw type_mismatch("TEXT", value);
}

std::string_view checked_escape(const Value& escape) {
  if (escape.tag() != ValueTag::Text) throw SqlError(SqlError::TypeMismatch, "TEXT", "non-text");
  if (count_scalars(escape.as_text()) != 1) throw invalid_value("ESCAPE must be a single character");
  return escape.as_text();
}

}  // namespace

std::optional<LikePattern> LikePattern::of(const Value& pattern, const Value* escape) {
  if (pattern.is_null()) return std::nullopt;
  expect_text(pattern);
  if (pattern.as_text().size() > kMaxPatternLength)
    if (const size_t length = count_scalars(pattern.as_text()); length > kMaxPatternLength)
      throw invalid_value(fmt::format("LIKE pattern too long ({} chars, max {})", length, kMaxPatternLength));
  if (escape != nullptr && escape->is_null()) return std::nullopt;
  return LikePattern{pattern.as_text(), escape != nullptr ? checked_escape(*escape) : ""};
}

[[gnu::flatten]] bool LikePattern::matches(std::string_view subject, CancelTicker& ticker) const {
  return Matcher(subject, *this, ticker).matches();
}

Value eval_like(const Value& text, const Value& pattern, const Value* escape, bool negated,
                const CancelFlag* cancel) {
  if (text.is_null() || pattern.is_null()) return Value();
  expect_text(text);
  const std::optional<LikePattern> checked = LikePattern::of(pattern, escape);
  CancelTicker ticker(cancel);
  return checked ? Value::boolean(checked->matches(text.as_text(), ticker) != negated) : Value();
}

}  // namespace vorlane
