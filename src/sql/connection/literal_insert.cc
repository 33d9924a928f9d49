#include "sql/connection/literal_insert.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "base/ascii.h"
#include "base/parse_float.h"
#include "base/utf8.h"
#include "sql/connection/statement_cache.h"
#include "sql/parser/lexer.h"

namespace vorlane {
namespace {

constexpr bool is_space(char c) noexcept {
  return c == ' ' || c == '\t' || c == '\n' || c == '\f' || c == '\r';
}
constexpr bool is_name_byte(char c) noexcept { return c == '_' || is_ascii_letter(c) || is_ascii_digit(c); }

// Reads a text from left to right, once.
class InsertScanner {
 public:
  explicit InsertScanner(std::string_view sql) : sql_(sql) {}

  std::optional<LiteralInsert> scan() {
    if (!take_word("insert") || !skip_spaces() || !take_word("into") || !skip_spaces() ||
        !find_word("values"))
      return std::nullopt;
    const std::string_view head = sql_.substr(0, at_);
    if (!take('(')) return std::nullopt;
    std::vector<Value> values;
    do {
      std::optional<Value> value = take_literal();
      if (!value) return std::nullopt;
      if (values.empty()) values.reserve(kUsualColumns);
      values.push_back(*std::move(value));
    } while (take(','));
    if (!take(')')) return std::nullopt;
    skip_while([](char c) { return is_space(c) || c == ';'; });
    if (at_ != sql_.size()) return std::nullopt;
    return LiteralInsert{with_parameters(head, values.size()), std::move(values)};
  }

 private:
  static constexpr size_t kUsualColumns = 8;

  static std::string with_parameters(std::string_view head, size_t count) {
    std::string text;
    text.reserve(head.size() + (count + 1) * sizeof(", $10"));
    text += head;
    for (size_t number = 1; number <= count; ++number)
      text.append(number == 1 ? " ($" : ", $").append(std::to_string(number));
    text += ')';
    return text;
  }

  std::optional<Value> take_literal() {
    skip_spaces();
    if (next() == '\'') return take_text();
    if (next() == '-' || is_ascii_digit(next())) return take_number();
    if (take_word("null")) return Value();
    if (take_word("true")) return Value::boolean(true);
    if (take_word("false")) return Value::boolean(false);
    return std::nullopt;
  }

  std::optional<Value> take_text() {
    const size_t begin = at_;
    while (next() == '\'') {  // a doubled quote ends one piece and begins the next
      const size_t closing = sql_.find('\'', at_ + 1);
      if (closing == sql_.npos) return std::nullopt;
      at_ = closing + 1;
    }
    const std::string_view quoted = sql_.substr(begin, at_ - begin);
    if (!is_utf8(quoted)) return std::nullopt;
    return Value::text(Text(unquote(quoted)));
  }

  std::optional<Value> take_number() {
    const size_t begin = at_;
    at_ += next() == '-';
    skip_while(is_ascii_digit);
    if (next() == '.') {
      ++at_;
      skip_while(is_ascii_digit);
      const auto real = parse_decimal_float(sql_.substr(begin, at_ - begin));
      return real ? std::optional(Value::real(*real)) : std::nullopt;
    }
    int64_t integer = 0;
    if (std::from_chars(sql_.data() + begin, sql_.data() + at_, integer).ec != std::errc())
      return std::nullopt;
    return Value::integer(integer);
  }

  char byte_at(size_t place) const noexcept { return place < sql_.size() ? sql_[place] : '\0'; }
  char next() const noexcept { return byte_at(at_); }

  // Whether there was anything to skip.
  template <class Test>
  bool skip_while(Test test) {
    const size_t begin = at_;
    while (test(next())) ++at_;
    return at_ != begin;
  }
  bool skip_spaces() { return skip_while(is_space); }

  bool take(char symbol) {
    skip_spaces();
    if (next() != symbol) return false;
    ++at_;
    return true;
  }

  bool take_word(std::string_view word) {
    if (is_name_byte(byte_at(at_ + word.size())) || !equals_ignore_case(sql_.substr(at_, word.size()), word))
      return false;
    at_ += word.size();
    return true;
  }

  // Goes behind the first place where it stands as a whole word.
  bool find_word(std::string_view word) {
    while (at_ < sql_.size()) {
      if (take_word(word)) return true;
      if (!skip_while(is_name_byte)) ++at_;
    }
    return false;
  }

  const std::string_view sql_;
  size_t at_ = 0;
};

}  // namespace

bool LiteralInsert::is_parsed_as(const ParsedStatement& parsed) const {
  const auto* insert = parsed.statement.as<InsertStmt>();
  return insert != nullptr && !std::holds_alternative<SelectQuery>(insert->source) &&
         parsed.parameter_count == values.size();
}

std::optional<LiteralInsert> parameterise_insert_literals(std::string_view sql) {
  return InsertScanner(sql).scan();
}

}  // namespace vorlane
