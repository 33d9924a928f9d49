#include "sql/parser/parse_set.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>

#include "base/ascii.h"
#include "sql/datetime/zone_text.h"
#include "sql/parser/parse_expr.h"

namespace vorlane {
namespace {

using K = Keyword;

// --- Offsets in hours, such as -3 or 5.5, as whole seconds.

// A decimal number: its digits, and how many of them stand behind the point.
struct Decimal {
  std::string digits;
  int64_t scale;
};

std::optional<Decimal> parse_decimal(std::string_view text) {
  const size_t mark = std::min(text.find_first_of("eE"), text.size());
  const std::string_view mantissa = text.substr(0, mark);
  const size_t point = std::min(mantissa.find('.'), mantissa.size());
  const std::string_view fraction = mantissa.substr(std::min(point + 1, mantissa.size()));
  Decimal number = {fmt::format("{}{}", mantissa.substr(0, point), fraction),
                    static_cast<int64_t>(fraction.size())};
  if (number.digits.empty() || !std::ranges::all_of(number.digits, is_ascii_digit)) return std::nullopt;
  if (mark == text.size()) return number;

  std::string_view exponent = text.substr(mark + 1);
  if (exponent.starts_with('+')) exponent.remove_prefix(1);
  int64_t power = 0;
  const auto [stop, error] = std::from_chars(exponent.data(), exponent.data() + exponent.size(), power);
  if (error != std::errc() || stop != exponent.data() + exponent.size()) return std::nullopt;
  constexpr int64_t kFar = int64_t{1} << 40;  // beyond the digits of any text
  number.scale -= std::clamp(power, -kFar, kFar);
  return number;
}

std::string multiply(std::string digits, uint32_t factor) {
  uint32_t carry = 0;
  for (auto digit = digits.rbegin(); digit != digits.rend(); ++digit) {
    carry += static_cast<uint32_t>(*digit - '0') * factor;
    *digit = static_cast<char>('0' + carry % 10);
    carry /= 10;
  }
  return carry == 0 ? digits : std::to_string(carry) + digits;
}

// Exact in decimal; what is left of a second is dropped.
int32_t parse_numeric_offset(std::string_view text) {
  const auto fail = [&](const char* reason) {
    throw SqlError(SqlError::InvalidTimezone, fmt::format("{}: {}", text, reason));
  };
  const bool negative = text.starts_with('-');
  const auto hours = parse_decimal(negative ? text.substr(1) : text);
  if (!hours) fail("invalid numeric offset");

  std::string digits = multiply(hours->digits, 3600);
  digits.erase(0, std::min(digits.find_first_not_of('0'), digits.size()));
  if (digits.empty()) return 0;
  const int64_t length = static_cast<int64_t>(digits.size()) - hours->scale;
  if (length > 10) fail("numeric offset is out of range");
  digits.resize(static_cast<size_t>(std::max<int64_t>(length, 0)), '0');

  int64_t seconds = 0;
  std::from_chars(digits.data(), digits.data() + digits.size(), seconds);
  if (negative) seconds = -seconds;
  if (seconds != static_cast<int32_t>(seconds)) fail("numeric offset is out of range");
  return static_cast<int32_t>(seconds);
}

int32_t interval_offset(const Interval& interval) {
  if (interval.months != 0 || interval.days != 0)
    throw SqlError(SqlError::InvalidTimezone, "time zone intervals cannot contain months or days");
  const int64_t seconds = interval.micros / kMicrosPerSecond;
  if (seconds != static_cast<int32_t>(seconds))
    throw SqlError(SqlError::InvalidTimezone, "time zone interval is out of range");
  return static_cast<int32_t>(seconds);
}

// --- The value behind SET TIME ZONE.

class ZoneParser {
 public:
  explicit ZoneParser(Parser& parser) : parser_(parser) {}

  SetTimezoneStmt parse() {
    const size_t begin = parser_.position();
    if (stands_alone(0)) {
      parse_single_token();
    } else if (parser_.next().kind == Token::Symbol && !parser_.at('(')) {
      parse_signed_number();
    } else {
      const Expr value = parse_expr(parser_);
      const auto* literal = value.as<LiteralExpr>();
      if (literal != nullptr && literal->value.tag() == ValueTag::Interval)
        set_offset([&] { return interval_offset(literal->value.as_interval()); });
      else
        refuse("SET TIME ZONE expects DEFAULT, LOCAL, a string literal, or an identifier, got: " +
               parser_.rendering(begin));
    }
    return std::move(set_);
  }

 private:
  // Whether the value ends with this token.
  bool stands_alone(size_t ahead) const noexcept {
    const Token& behind = parser_.next(ahead + 1);
    return parser_.next(ahead).kind != Token::End &&
           (behind.kind == Token::End || behind.symbol() == ';' || behind.symbol() == ',');
  }

  void parse_single_token() {
    const Token& token = parser_.next();
    const bool is_word = token.kind == Token::Word || token.kind == Token::QuotedName;
    if (token.kind == Token::Number) {
      const std::string_view hours = parser_.text_of(parser_.take());
      set_offset([&] { return parse_numeric_offset(hours); });
      return;
    }
    if (token.kind == Token::Symbol || token.kind == Token::Invalid) parser_.fail("a time zone");
    set_.setting = SetTimezoneStmt::Named;
    if (is_word)
      set_.zone_name = parser_.take_name();
    else if (token.kind == Token::Text)
      set_.zone_name = parser_.take_text().str();
    else
      set_.zone_name = parser_.text_of(parser_.take());
    if (is_word && equals_ignore_case(set_.zone_name, "local")) set_ = {SetTimezoneStmt::Local};
    if (is_word && equals_ignore_case(set_.zone_name, "default")) set_ = {SetTimezoneStmt::Default};
  }

  void parse_signed_number() {
    const std::string sign(parser_.text_of(parser_.take()));
    if (parser_.next().kind != Token::Number) {
      const size_t operand = parser_.position();
      parse_expr(parser_);
      refuse(fmt::format("SET TIME ZONE expects a numeric offset after {}, got: {}", sign,
                         parser_.rendering(operand)));
      return;
    }
    const std::string_view hours = parser_.text_of(parser_.take());
    if (sign == "-")
      set_offset([&] { return parse_numeric_offset(fmt::format("-{}", hours)); });
    else if (sign == "+")
      set_offset([&] { return parse_numeric_offset(hours); });
    else
      refuse(fmt::format("SET TIME ZONE expects a signed numeric offset, got: {}", hours));
  }

  template <class Compute>
  void set_offset(Compute seconds) {
    set_.setting = SetTimezoneStmt::OffsetSeconds;
    set_.offset_seconds = parser_.value_or_refusal([&] {
      const int32_t offset = seconds();
      time_zone_from_offset_seconds(offset);  // fails for one that no zone has
      return offset;
    });
  }
  void refuse(std::string message) { parser_.refuse(SqlError(SqlError::Parse, std::move(message))); }

  Parser& parser_;
  SetTimezoneStmt set_;
};

}  // namespace

std::optional<SetTimezoneStmt> parse_set_timezone(Parser& parser) {
  parser.expect(K::Set);
  const bool local = parser.accept(K::Local);
  if (!local) parser.accept(K::Session);
  if (!parser.accept(K::Time, K::Zone)) {
    if (!equals_ignore_case(parser.next_text(), "timezone")) return std::nullopt;
    parser.take();
    if (!parser.accept('=')) parser.expect(K::To);
  }
  SetTimezoneStmt set = ZoneParser(parser).parse();
  set.local = local;
  while (parser.accept(',')) {
    parse_expr(parser);
    parser.refuse(SqlError(SqlError::Parse, "SET TIMEZONE expects exactly one value"));
  }
  return set;
}

}  // namespace vorlane
