#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vorlane {

// The numbers of the path language are exact decimals, read from the texts of JSON numbers and written back
// to such texts.

inline constexpr int64_t kMaxNumericWeight = 131'072;  // digits before the point
inline constexpr int64_t kMaxNumericScale = 16'383;    // digits after it

// The value is 0.DIGITS times ten to the power of `weight`: 1.50 has the digits 150 and the weight 1.
struct ExactNumeric {
  std::string digits = "0";  // the first is not 0 unless the value is
  int64_t weight = 0;        // how many digits stand before the point
  int64_t scale = 0;         // how many are written after it
  bool negative = false;     // never of zero

  bool is_zero() const noexcept { return digits.front() == '0'; }
};

// None for a text that is no number or exceeds the limits. White space around it, a sign, underscores between
// digits, and the prefixes 0x, 0o and 0b of integers are understood.
std::optional<ExactNumeric> parse_exact_numeric(std::string_view text);

// The text with `scale` digits after the point; what lies behind them is cut off.
std::string render_exact_numeric(const ExactNumeric& value, int64_t scale);

// The plain decimal form: "100" for 1e2, "1.50" for 1.50. A text that does not read stays as it is.
std::string canonical_number_text(std::string_view text);

// Rounds to `places` digits after the point, halves away from zero; a negative number rounds to tens,
// hundreds and so on. The scale stays.
void round_half_away(ExactNumeric& value, int64_t places);

// Rounds to an integer, away from zero or towards it when there is a fraction. Beyond the limits there is no
// text.
std::optional<std::string> floor_text(ExactNumeric value);
std::optional<std::string> ceiling_text(ExactNumeric value);

// The value as NUMERIC(precision, scale); none when it has too many digits before the point.
std::optional<std::string> decimal_with_precision(ExactNumeric value, int64_t precision, int64_t scale);

// The order of two JSON numbers; none when one of them exceeds the limits. Allocates nothing.
std::optional<std::strong_ordering> compare_number_texts(std::string_view a, std::string_view b) noexcept;

// An integer as it is written. One beyond 64 bits gives the nearest that there is.
struct IntegerLiteral {
  int64_t value;
  bool out_of_range;
};

// Decimal digits, or those of another base behind 0x, 0o or 0b, with a sign and white space around.
std::optional<IntegerLiteral> parse_integer_literal(std::string_view text);

// The finite float nearest to a decimal or hexadecimal text. None when only zero is near a text that is not.
std::optional<double> parse_double(std::string_view text);

// The base that the prefix 0x, 0o or 0b of an integer announces; 10 without one.
int integer_base(std::string_view text) noexcept;

// Goes past the digits from `next` on, with single underscores between them, and counts them.
int64_t skip_digits(std::string_view text, size_t& next, int base = 10) noexcept;

constexpr bool fits_32_bits(int64_t value) noexcept { return value == static_cast<int32_t>(value); }

std::string_view trim_ascii_space(std::string_view text) noexcept;

// Takes a '+' or '-' from the front of a text, if there is one. True for '-'.
bool take_sign(std::string_view& text) noexcept;

}  // namespace vorlane
