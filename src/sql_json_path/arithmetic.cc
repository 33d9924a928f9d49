#include "sql_json_path/arithmetic.h"

#include <fmt/format.h>
#include <gmpxx.h>

#include <algorithm>

#include "base/floor_divide.h"
#include "sql_json_path/numeric.h"

namespace vorlane {
namespace {

// Numbers are calculated as integers: a value at scale 2 counts hundredths. Most fit into a machine's
// integer; the same functions serve the others with big ones.

using Narrow = __int128;
constexpr int64_t kNarrowDigits = 38;

Narrow power_of_ten(const Narrow&, int64_t exponent) {
  Narrow power = 1;
  while (exponent-- > 0) power *= 10;
  return power;
}
mpz_class power_of_ten(const mpz_class&, int64_t exponent) {
  mpz_class power;
  mpz_ui_pow_ui(power.get_mpz_t(), 10, exponent);
  return power;
}

void read_digits(std::string_view digits, Narrow& integer) {
  integer = 0;
  for (const char digit : digits) integer = integer * 10 + (digit - '0');
}
void read_digits(const std::string& digits, mpz_class& integer) { integer = mpz_class(digits, 10); }

std::string to_digits(const Narrow& integer) { return fmt::to_string(integer); }
std::string to_digits(const mpz_class& integer) { return integer.get_str(); }

// The value in units of its scale. There are never more digits than the scale has room for.
template <class Integer>
Integer count_units(const ExactNumeric& value, int64_t scale) {
  Integer integer;
  read_digits(value.digits, integer);
  if (value.is_zero()) return integer;
  integer *= power_of_ten(integer, value.weight + scale - static_cast<int64_t>(value.digits.size()));
  if (value.negative) integer = -integer;
  return integer;
}

// Rounds the quotient, halves away from zero.
template <class Integer>
Integer divide(const Integer& dividend, const Integer& divisor) {
  Integer quotient = dividend / divisor;
  Integer rest = dividend % divisor;
  if (rest < 0) rest = -rest;
  if (rest * 2 >= (divisor < 0 ? Integer(-divisor) : divisor))
    quotient += (dividend < 0) == (divisor < 0) ? 1 : -1;
  return quotient;
}

// A number as digits in groups of four from the point on.
struct Groups {
  int64_t weight = 0;  // of the first group
  int64_t first = 0;
};

Groups group_digits(const ExactNumeric& value) {
  if (value.is_zero()) return {};
  Groups groups;
  groups.weight = floor_divide<int64_t>(value.weight - 1, 4);
  const int64_t length = value.weight - 4 * groups.weight;
  for (int64_t i = 0; i < length; ++i)
    groups.first =
        groups.first * 10 + (i < static_cast<int64_t>(value.digits.size()) ? value.digits[i] - '0' : 0);
  return groups;
}

// At least 16 significant digits.
int64_t quotient_scale(const ExactNumeric& a, const ExactNumeric& b) {
  const Groups dividend = group_digits(a), divisor = group_digits(b);
  const int64_t weight = dividend.weight - divisor.weight - (dividend.first <= divisor.first ? 1 : 0);
  return std::clamp(std::max({16 - 4 * weight, a.scale, b.scale}), int64_t{0}, kMaxNumericScale);
}

// A result in units of its scale.
template <class Integer>
struct Scaled {
  Integer units;
  int64_t scale;
};

template <class Integer>
Scaled<Integer> combine(PathOperator op, const ExactNumeric& a, const ExactNumeric& b, int64_t scale) {
  const auto left = [&](int64_t at) { return count_units<Integer>(a, at); };
  const auto right = [&](int64_t at) { return count_units<Integer>(b, at); };
  switch (op) {
    case PathOperator::Add:
      return {left(scale) + right(scale), scale};
    case PathOperator::Subtract:
      return {left(scale) - right(scale), scale};
    case PathOperator::Multiply:
      return {left(a.scale) * right(b.scale), a.scale + b.scale};
    case PathOperator::Divide:
      return {divide<Integer>(left(scale + b.scale), right(b.scale)), scale};
    case PathOperator::Modulo:
      return {left(scale) % right(scale), scale};
  }
  return {};
}

template <class Integer>
std::optional<std::string> to_text(const Scaled<Integer>& result) {
  ExactNumeric value{to_digits(result.units), 0, result.scale, result.units < 0};
  if (value.negative) value.digits.erase(0, 1);
  value.weight = static_cast<int64_t>(value.digits.size()) - result.scale;
  if (value.is_zero()) value.weight = 0;
  round_half_away(value, kMaxNumericScale);
  value.scale = std::min(value.scale, kMaxNumericScale);
  if (value.weight > kMaxNumericWeight) return std::nullopt;
  return render_exact_numeric(value, value.scale);
}

}  // namespace

Result<std::string, JsonPathEvalError::Kind> calculate(PathOperator op, std::string_view left,
                                                       std::string_view right) {
  const auto a = parse_exact_numeric(left), b = parse_exact_numeric(right);
  if (!a || !b) return JsonPathEvalError::NumericOverflow;
  const bool divides = op == PathOperator::Divide || op == PathOperator::Modulo;
  if (divides && b->is_zero()) return JsonPathEvalError::DivideByZero;
  if (op == PathOperator::Multiply && a->weight + b->weight > kMaxNumericWeight + 1)
    return JsonPathEvalError::NumericOverflow;

  const int64_t scale = op == PathOperator::Divide ? quotient_scale(*a, *b) : std::max(a->scale, b->scale);
  const int64_t most_digits = std::max<int64_t>(a->weight, 0) + std::max<int64_t>(b->weight, 0) + scale +
                              (op == PathOperator::Multiply ? std::min(a->scale, b->scale) : b->scale);
  const auto result = most_digits < kNarrowDigits ? to_text(combine<Narrow>(op, *a, *b, scale))
                                                  : to_text(combine<mpz_class>(op, *a, *b, scale));
  if (!result) return JsonPathEvalError::NumericOverflow;
  return *result;
}

std::optional<std::string> negate_number(std::string_view number) {
  auto value = parse_exact_numeric(number);
  if (!value) return std::nullopt;
  value->negative = !value->negative && !value->is_zero();
  return render_exact_numeric(*value, value->scale);
}

}  // namespace vorlane
