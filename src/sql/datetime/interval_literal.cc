#include "sql/datetime/interval_literal.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <span>

#include "base/ascii.h"
#include "base/parse_float.h"
#include "base/utf8.h"
#include "sql/datetime/refuse.h"
#include "sql/datetime/scanner.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

constexpr char kOutOfRange[] = "field value out of range: {}";
constexpr int64_t kMicrosPerMinute = 60 * kMicrosPerSecond;
constexpr int64_t kMicrosPerHour = 60 * kMicrosPerMinute;

enum class Unit : uint8_t { Year, Month, Week, Day, Hour, Minute, Second, Millisecond, Microsecond };

struct UnitNames {
  Unit unit;
  std::array<std::string_view, 5> names;
};

constexpr UnitNames kUnits[] = {
    {Unit::Year, {"y", "yr", "yrs", "year", "years"}},
    {Unit::Month, {"mon", "mons", "month", "months"}},
    {Unit::Week, {"w", "week", "weeks"}},
    {Unit::Day, {"d", "day", "days"}},
    {Unit::Hour, {"h", "hr", "hrs", "hour", "hours"}},
    {Unit::Minute, {"m", "min", "mins", "minute", "minutes"}},
    {Unit::Second, {"s", "sec", "secs", "second", "seconds"}},
    {Unit::Millisecond, {"ms", "millisecond", "milliseconds"}},
    {Unit::Microsecond, {"us", "microsecond", "microseconds"}},
};

std::optional<Unit> find_unit(std::string_view name) {
  if (name.empty()) return std::nullopt;
  for (const UnitNames& known : kUnits)
    if (std::find(known.names.begin(), known.names.end(), name) != known.names.end()) return known.unit;
  return std::nullopt;
}

struct Designator {
  std::string_view letter;
  Unit unit;
};

constexpr Designator kDateDesignators[] = {
    {"Y", Unit::Year}, {"M", Unit::Month}, {"W", Unit::Week}, {"D", Unit::Day}};
constexpr Designator kTimeDesignators[] = {{"H", Unit::Hour}, {"M", Unit::Minute}, {"S", Unit::Second}};

std::optional<Unit> find_designator(std::string_view letter, std::span<const Designator> designators) {
  for (const Designator& known : designators)
    if (known.letter == letter) return known.unit;
  return std::nullopt;
}

// A decimal number in two parts of the same sign, so that large whole numbers stay exact.
struct Number {
  int64_t whole;
  double fraction;
};

// The fields of an interval while they grow. Each operation is false when a field would overflow.
class Sum {
 public:
  bool add(Unit unit, const Number& number) {
    switch (unit) {
      case Unit::Year:
        return add_to(years_, number.whole) && add_to(months_, std::llrint(number.fraction * 12));
      case Unit::Month:
        return add_to(months_, number.whole) && add_days(number.fraction * kDaysPerMonth);
      case Unit::Week: {
        int64_t days;
        return !__builtin_mul_overflow(number.whole, 7, &days) && add_to(days_, days) &&
               add_days(number.fraction * 7);
      }
      case Unit::Day:
        return add_to(days_, number.whole) && add_days(number.fraction);
      case Unit::Hour:
        return add_time(number, kMicrosPerHour);
      case Unit::Minute:
        return add_time(number, kMicrosPerMinute);
      case Unit::Second:
        return add_time(number, kMicrosPerSecond);
      case Unit::Millisecond:
        return add_time(number, 1'000);
      case Unit::Microsecond:
        return add_time(number, 1);
    }
    return false;
  }

  bool add_micros(int64_t micros) { return add_to(micros_, micros); }

  bool negate() {
    return !__builtin_sub_overflow(0, years_, &years_) && !__builtin_sub_overflow(0, months_, &months_) &&
           !__builtin_sub_overflow(0, days_, &days_) && !__builtin_sub_overflow(0, micros_, &micros_);
  }

  std::optional<Interval> total() const {
    const int64_t months = int64_t{years_} * 12 + months_;
    const auto narrow = static_cast<int32_t>(months);
    if (narrow != months) return std::nullopt;
    return Interval{narrow, days_, micros_};
  }

 private:
  // The amount itself must fit the field, too.
  template <class Field>
  static bool add_to(Field& field, int64_t amount) {
    const auto narrow = static_cast<Field>(amount);
    return narrow == amount && !__builtin_add_overflow(field, narrow, &field);
  }

  // Days with a fraction, which becomes time.
  bool add_days(double days) {
    const double whole = std::trunc(days);
    return add_to(days_, static_cast<int64_t>(whole)) && add_rounded((days - whole) * kMicrosPerDay);
  }

  bool add_time(const Number& number, int64_t micros_per_unit) {
    int64_t micros;
    return !__builtin_mul_overflow(number.whole, micros_per_unit, &micros) && add_to(micros_, micros) &&
           add_rounded(number.fraction * static_cast<double>(micros_per_unit));
  }

  // Halves are dropped.
  bool add_rounded(double micros) {
    const double whole = std::trunc(micros);
    const double rest = micros - whole;
    return add_to(micros_, static_cast<int64_t>(whole) + (rest > 0.5) - (rest < -0.5));
  }

  int32_t years_ = 0;
  int32_t months_ = 0;
  int32_t days_ = 0;
  int64_t micros_ = 0;
};

// False when the digits do not fit. No digits are 0.
bool read_integer(std::string_view digits, int64_t& integer) {
  integer = 0;
  return std::from_chars(digits.data(), digits.data() + digits.size(), integer).ec !=
         std::errc::result_out_of_range;
}

// The digits behind a point as a number below 1.
double read_fraction(std::string_view digits) {
  return digits.empty() ? 0 : *parse_decimal_float(fmt::format("0.{}", digits));
}

std::optional<Number> parse_interval_number(std::string_view token, std::string* why) {
  Scanner scanner(token);
  const int sign = scanner.take_sign().value_or(1);
  const std::string_view digits = scanner.take_digits();
  const std::string_view fraction = scanner.take('.') ? scanner.take_digits() : "";
  if (!scanner.at_end() || (digits.empty() && fraction.empty()))
    return refuse(why, "invalid number: {}", token);

  Number number{0, sign * read_fraction(fraction)};
  const std::string_view signed_digits = sign < 0 ? token.substr(0, 1 + digits.size()) : digits;
  if (!read_integer(signed_digits, number.whole)) return refuse(why, kOutOfRange, token);
  return number;
}

// "[+-]H:MM[:SS[.fraction]]" in microseconds, with any number of hours.
std::optional<int64_t> parse_clock_time(std::string_view token, std::string* why) {
  Scanner scanner(token);
  const int sign = scanner.take_sign().value_or(1);
  const std::string_view hours = scanner.take_digits();
  const std::string_view minutes = scanner.take(':') ? scanner.take_digits() : "";
  std::string_view seconds = "0", fraction;
  if (scanner.take(':')) {
    seconds = scanner.take_digits();
    if (scanner.take('.')) fraction = scanner.take_digits();
  }
  if (!scanner.at_end() || hours.empty() || minutes.empty() || seconds.empty())
    return refuse(why, "invalid time field: {}", token);

  int64_t hour, minute, second, micros;
  if (!read_integer(hours, hour) || !read_integer(minutes, minute) || !read_integer(seconds, second) ||
      minute > 59 || second > 60 || __builtin_mul_overflow(hour, kMicrosPerHour, &micros))
    return refuse(why, kOutOfRange, token);
  const auto rest =
      minute * kMicrosPerMinute + second * kMicrosPerSecond + std::llrint(read_fraction(fraction) * 1e6);
  if (__builtin_add_overflow(micros, rest, &micros)) return refuse(why, kOutOfRange, token);
  return sign * micros;
}

std::optional<Interval> finish(Sum sum, bool negative, std::string_view text, std::string* why) {
  if (negative && !sum.negate()) return refuse(why, kOutOfRange, text);
  const auto interval = sum.total();
  return interval ? interval : refuse(why, kOutOfRange, text);
}

// "P1Y2M3DT4H5M6S" without its P.
std::optional<Interval> parse_duration(std::string_view text, bool negative, std::string* why) {
  Sum sum;
  std::span<const Designator> designators = kDateDesignators;
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view amount = rest.substr(0, rest.find_first_not_of("0123456789.-"));
    rest.remove_prefix(amount.size());
    if (rest.empty()) return refuse(why, "trailing number without unit: {}", amount);
    const std::string_view letter = rest.substr(0, decode_scalar(rest).length);
    rest.remove_prefix(letter.size());
    if (letter == "T") {
      if (!amount.empty()) return refuse(why, "trailing number without unit: {}", amount);
      designators = kTimeDesignators;
      continue;
    }
    if (amount.empty()) return refuse(why, "expected number before '{}'", letter);
    const auto number = parse_interval_number(amount, why);
    if (!number) return std::nullopt;
    const auto unit = find_designator(letter, designators);
    const bool in_time = designators.data() == kTimeDesignators;
    if (!unit) return refuse(why, "unknown unit '{}' (in_time={})", letter, in_time);
    if (!sum.add(*unit, *number)) return refuse(why, kOutOfRange, text);
  }
  return finish(sum, negative, text, why);
}

// Takes the next word off the text; empty at its end.
std::string_view take_word(std::string_view& text) {
  text = trim_white_space(text);
  size_t end = 0;
  while (end < text.size()) {
    const Scalar next = decode_scalar(text.substr(end));
    if (is_white_space(next.value)) break;
    end += next.length;
  }
  const std::string_view word = text.substr(0, end);
  text.remove_prefix(end);
  return word;
}

// "@ 1 day 2 hours 03:04 ago", in lower case.
std::optional<Interval> parse_units(std::string_view text, std::string* why) {
  if (text.starts_with('@')) text = trim_white_space(text.substr(1));
  const bool ago = text.ends_with(" ago");
  if (ago) text = trim_white_space(text.substr(0, text.size() - 4));

  Sum sum;
  std::string_view rest = text;
  for (std::string_view word = take_word(rest); !word.empty(); word = take_word(rest)) {
    if (word.find(':') != std::string_view::npos) {
      const auto micros = parse_clock_time(word, why);
      if (!micros) return std::nullopt;
      if (!sum.add_micros(*micros)) return refuse(why, kOutOfRange, text);
      continue;
    }
    const auto number = parse_interval_number(word, why);
    if (!number) return std::nullopt;
    std::string_view name = take_word(rest);
    if (name.empty()) return refuse(why, "missing unit after '{}'", word);
    while (name.ends_with(',')) name.remove_suffix(1);
    const auto unit = find_unit(name);
    if (!unit) return refuse(why, "unknown unit: {}", name);
    if (!sum.add(*unit, *number)) return refuse(why, kOutOfRange, text);
  }
  return finish(sum, ago, text, why);
}

}  // namespace

std::optional<Interval> try_parse_interval_literal(std::string_view text, std::string* why) {
  text = trim_white_space(text);
  if (text.empty()) return refuse(why, "empty interval");
  if (text.starts_with('P')) return parse_duration(text.substr(1), false, why);
  if (text.starts_with("-P")) return parse_duration(text.substr(2), true, why);
  return parse_units(ascii_lower(text), why);
}

Interval parse_interval_literal(std::string_view text) {
  std::string why;
  if (const auto interval = try_parse_interval_literal(text, &why)) return *interval;
  throw SqlError(SqlError::InvalidIntervalLiteral, why);
}

}  // namespace vorlane
