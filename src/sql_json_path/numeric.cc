#include "sql_json_path/numeric.h"

#include <gmpxx.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

#include "base/ascii.h"
#include "base/parse_float.h"

namespace vorlane {
namespace {

// A decimal text, taken apart where it lies.
struct DecimalView {
  std::string_view digits;  // from the first that is not 0; a point and underscores stand between them
  int64_t weight = 0;
  int64_t scale = 0;
};

bool is_digit_of(int base, char c) {
  const int value = is_ascii_digit(c) ? c - '0' : is_ascii_letter(c) ? to_ascii_lower(c) - 'a' + 10 : base;
  return value < base;
}

// What follows the letter E, up to the end of the text.
std::optional<int64_t> read_exponent(std::string_view text) {
  constexpr int64_t kLimit = int64_t{1} << 30;
  const bool negative = take_sign(text);
  size_t end = 0;
  if (skip_digits(text, end) == 0 || end != text.size()) return std::nullopt;
  int64_t exponent = 0;
  for (const char digit : text) {
    if (digit == '_') continue;
    if (exponent >= kLimit) return std::nullopt;
    exponent = exponent * 10 + (digit - '0');
  }
  return negative ? -exponent : exponent;
}

// The text has no sign and no white space.
std::optional<DecimalView> read_decimal(std::string_view text) {
  size_t next = 0;
  const int64_t whole = skip_digits(text, next);
  int64_t fraction = 0;
  if (next < text.size() && text[next] == '.') fraction = skip_digits(text, ++next);
  if (whole + fraction == 0) return std::nullopt;

  const std::string_view mantissa = text.substr(0, next);
  int64_t exponent = 0;
  if (next < text.size()) {
    if (to_ascii_lower(text[next]) != 'e') return std::nullopt;
    const auto written = read_exponent(text.substr(next + 1));
    if (!written) return std::nullopt;
    exponent = *written;
  }

  DecimalView view;
  view.scale = std::max<int64_t>(fraction - exponent, 0);
  if (view.scale > kMaxNumericScale) return std::nullopt;
  const size_t first = mantissa.find_first_of("123456789");
  if (first == std::string_view::npos) return view;
  view.digits = mantissa.substr(first);
  view.weight = whole + exponent - std::count(mantissa.begin(), mantissa.begin() + first, '0');
  if (view.weight > kMaxNumericWeight) return std::nullopt;
  return view;
}

// The next digit, or 0 past the last one.
char take_digit(std::string_view& digits) {
  while (!digits.empty()) {
    const char next = digits.front();
    digits.remove_prefix(1);
    if (is_ascii_digit(next)) return next;
  }
  return '0';
}

std::strong_ordering compare_magnitudes(const DecimalView& a, const DecimalView& b) {
  if (a.digits.empty() || b.digits.empty()) return !a.digits.empty() <=> !b.digits.empty();
  if (a.weight != b.weight) return a.weight <=> b.weight;
  std::string_view left = a.digits, right = b.digits;
  while (!left.empty() || !right.empty()) {
    const char x = take_digit(left), y = take_digit(right);
    if (x != y) return x <=> y;
  }
  return std::strong_ordering::equal;
}

// Takes the prefix too.
int take_base(std::string_view& text) {
  const int base = integer_base(text);
  if (base != 10) text.remove_prefix(2);
  return base;
}

// The digits of a whole text without its underscores; empty when there is anything else.
std::string plain_digits(std::string_view text, int base) {
  if (base != 10 && text.starts_with('_')) text.remove_prefix(1);
  size_t end = 0;
  if (skip_digits(text, end, base) == 0 || end != text.size()) return {};
  std::string digits(text);
  std::erase(digits, '_');
  return digits;
}

// The decimal digits of an integer in another base; empty when there are none, or too many.
std::string to_decimal(std::string_view text, int base) {
  const std::string digits = plain_digits(text, base);
  if (digits.empty()) return {};
  const mpz_class value(digits, base);
  if (mpz_sizeinbase(value.get_mpz_t(), 10) > kMaxNumericWeight + 1) return {};  // may be one too many
  std::string decimal = value.get_str();
  return decimal.size() > kMaxNumericWeight ? std::string() : decimal;
}

// Appends digits by their place in the value: those before the first and past the last are 0.
void append_digits(std::string& text, const ExactNumeric& value, int64_t first, int64_t count) {
  const auto size = static_cast<int64_t>(value.digits.size());
  const int64_t before = std::clamp<int64_t>(-first, 0, count);
  const int64_t begin = std::clamp<int64_t>(first, 0, size);
  const int64_t stored = std::clamp<int64_t>(size - begin, 0, count - before);
  text.append(before, '0');
  text.append(value.digits, begin, stored);
  text.append(count - before - stored, '0');
}

// Keeps the first digits only, and may add one to the last of them.
void keep_digits(ExactNumeric& value, int64_t count, bool add_one) {
  value.digits.resize(count);
  if (add_one) {
    const size_t last = value.digits.find_last_not_of('9');
    std::fill(value.digits.begin() + (last + 1), value.digits.end(), '0');  // past the end, last + 1 is 0
    if (last == std::string::npos) {
      value.digits.insert(value.digits.begin(), '1');
      ++value.weight;
    } else {
      ++value.digits[last];
    }
  }
  if (value.digits.empty()) value = {.scale = value.scale};
}

std::optional<std::string> integer_text(ExactNumeric value, bool away_from_zero) {
  const auto size = static_cast<int64_t>(value.digits.size());
  if (value.weight < size) {
    value.weight = std::max<int64_t>(value.weight, 0);
    const bool has_fraction = value.digits.find_first_not_of('0', value.weight) != std::string::npos;
    keep_digits(value, value.weight, has_fraction && away_from_zero);
  }
  if (value.weight > kMaxNumericWeight) return std::nullopt;
  return render_exact_numeric(value, 0);
}

// A text that is only zeros up to its exponent.
bool is_written_as_zero(std::string_view text) {
  return text.substr(0, text.find_first_of("eEpP")).find_first_not_of("0.") == std::string_view::npos;
}

std::optional<double> parse_hexadecimal(std::string_view digits) {
  double value = 0;
  const char* end = digits.data() + digits.size();
  const auto [stop, error] = std::from_chars(digits.data(), end, value, std::chars_format::hex);
  if (digits.starts_with('-') || stop != end || error != std::errc()) return std::nullopt;
  return value;
}

}  // namespace

int integer_base(std::string_view text) noexcept {
  if (text.size() < 2 || text[0] != '0') return 10;
  const char letter = to_ascii_lower(text[1]);
  return letter == 'x' ? 16 : letter == 'o' ? 8 : letter == 'b' ? 2 : 10;
}

int64_t skip_digits(std::string_view text, size_t& next, int base) noexcept {
  const auto is_digit_at = [&](size_t index) {
    return index < text.size() && is_digit_of(base, text[index]);
  };
  int64_t count = 0;
  for (; next < text.size(); ++next) {
    if (is_digit_at(next))
      ++count;
    else if (text[next] != '_' || count == 0 || !is_digit_at(next + 1))
      break;
  }
  return count;
}

std::string_view trim_ascii_space(std::string_view text) noexcept {
  constexpr std::string_view kSpace = " \t\n\v\f\r";
  const size_t first = std::min(text.find_first_not_of(kSpace), text.size());
  return text.substr(first, text.find_last_not_of(kSpace) + 1 - first);
}

bool take_sign(std::string_view& text) noexcept {
  const bool negative = text.starts_with('-');
  if (negative || text.starts_with('+')) text.remove_prefix(1);
  return negative;
}

std::optional<ExactNumeric> parse_exact_numeric(std::string_view text) {
  text = trim_ascii_space(text);
  const bool negative = take_sign(text);
  ExactNumeric value;
  if (const int base = take_base(text); base != 10) {
    value.digits = to_decimal(text, base);
    if (value.digits.empty()) return std::nullopt;
    if (value.is_zero()) return ExactNumeric();
    value.weight = static_cast<int64_t>(value.digits.size());
  } else {
    const auto view = read_decimal(text);
    if (!view) return std::nullopt;
    value.scale = view->scale;
    if (view->digits.empty()) return value;
    value.weight = view->weight;
    value.digits.clear();
    std::copy_if(view->digits.begin(), view->digits.end(), std::back_inserter(value.digits), is_ascii_digit);
  }
  value.negative = negative;
  return value;
}

std::string render_exact_numeric(const ExactNumeric& value, int64_t scale) {
  std::string text;
  if (value.negative) text += '-';
  if (value.weight > 0)
    append_digits(text, value, 0, value.weight);
  else
    text += '0';
  if (scale > 0) {
    text += '.';
    append_digits(text, value, value.weight, scale);
  }
  return text;
}

std::string canonical_number_text(std::string_view text) {
  const auto value = parse_exact_numeric(text);
  return value ? render_exact_numeric(*value, value->scale) : std::string(text);
}

void round_half_away(ExactNumeric& value, int64_t places) {
  const int64_t kept = value.weight + places;
  if (kept >= static_cast<int64_t>(value.digits.size())) return;
  if (kept < 0)
    value = {.scale = value.scale};
  else
    keep_digits(value, kept, value.digits[kept] >= '5');
}

std::optional<std::string> floor_text(ExactNumeric value) {
  const bool negative = value.negative;
  return integer_text(std::move(value), negative);
}

std::optional<std::string> ceiling_text(ExactNumeric value) {
  const bool negative = value.negative;
  return integer_text(std::move(value), !negative);
}

std::optional<std::string> decimal_with_precision(ExactNumeric value, int64_t precision, int64_t scale) {
  round_half_away(value, scale);
  if (!value.is_zero() && value.weight > precision - scale) return std::nullopt;
  return render_exact_numeric(value, scale);
}

std::optional<std::strong_ordering> compare_number_texts(std::string_view a, std::string_view b) noexcept {
  const bool a_minus = take_sign(a), b_minus = take_sign(b);
  const auto left = read_decimal(a), right = read_decimal(b);
  if (!left || !right) return std::nullopt;
  const bool a_negative = a_minus && !left->digits.empty(), b_negative = b_minus && !right->digits.empty();
  if (a_negative != b_negative) return b_negative <=> a_negative;
  return a_negative ? compare_magnitudes(*right, *left) : compare_magnitudes(*left, *right);
}

std::optional<IntegerLiteral> parse_integer_literal(std::string_view text) {
  text = trim_ascii_space(text);
  const bool negative = take_sign(text);
  const int base = take_base(text);
  const std::string digits = plain_digits(text, base);
  if (digits.empty()) return std::nullopt;

  constexpr uint64_t kMost = std::numeric_limits<int64_t>::max();
  const uint64_t limit = negative ? kMost + 1 : kMost;
  uint64_t magnitude = 0;
  const auto error = std::from_chars(digits.data(), digits.data() + digits.size(), magnitude, base).ec;
  const bool out_of_range = error != std::errc() || magnitude > limit;
  if (out_of_range) magnitude = limit;
  return IntegerLiteral{static_cast<int64_t>(negative ? -magnitude : magnitude), out_of_range};
}

std::optional<double> parse_double(std::string_view text) {
  text = trim_ascii_space(text);
  const bool negative = take_sign(text);
  if (text.starts_with('-')) return std::nullopt;
  const bool hexadecimal = text.starts_with("0x") || text.starts_with("0X");
  const auto value = hexadecimal ? parse_hexadecimal(text.substr(2)) : parse_decimal_float(text);
  if (!value || !std::isfinite(*value) || (*value == 0 && !hexadecimal && !is_written_as_zero(text)))
    return std::nullopt;
  return negative ? -*value : *value;
}

}  // namespace vorlane
