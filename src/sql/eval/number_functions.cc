#include "sql/eval/number_functions.h"

#include <cmath>
#include <cstdlib>
#include <limits>

#include "base/random.h"
#include "sql/eval/comparison.h"
#include "sql/value/number_text.h"
#include "sql/value/sql_error.h"
#include "sql/value/type_mismatch.h"

namespace vorlane {
namespace {

using Arguments = std::span<const Value>;

[[noreturn]] void refuse(const Value& value) { throw type_mismatch("numeric", value); }

double real_argument(const Value& value) {
  if (value.tag() == ValueTag::Integer) return static_cast<double>(value.as_integer());
  if (value.tag() != ValueTag::Real) refuse(value);
  return value.as_real();
}

double power_of_ten(int32_t exponent) noexcept {
  double power = 1, square = 10;
  for (uint32_t bits = exponent < 0 ? 0 - static_cast<uint32_t>(exponent) : exponent; bits != 0; bits >>= 1) {
    if ((bits & 1) != 0) power *= square;
    square *= square;
  }
  return exponent < 0 ? 1 / power : power;
}

// A thread's sequence of numbers for RANDOM(). It is quick, and no secret depends on it.
class RandomState {
 public:
  RandomState() { fill_random({reinterpret_cast<uint8_t*>(&state_), sizeof state_}); }

  uint64_t next() noexcept {
    uint64_t z = state_ += 0x9E3779B97F4A7C15;
    z = (z ^ z >> 30) * 0xBF58476D1CE4E5B9;
    z = (z ^ z >> 27) * 0x94D049BB133111EB;
    return z ^ z >> 31;
  }

 private:
  uint64_t state_;
};

bool comes_before(const Value& a, const Value& b, Collation collation) {
  static const StatementContext kNoStatement;  // no rule of `<` looks at it
  const Value before = eval_binary_collated(a, BinOp::Lt, b, collation, kNoStatement);
  return before.tag() == ValueTag::Boolean && before.as_boolean();
}

// The argument that stays when each later one may replace it. NULLs do not take part.
template <class Replaces>
Value choose(Arguments arguments, Replaces replaces) {
  const Value* best = nullptr;
  for (const Value& candidate : arguments)
    if (!candidate.is_null() && (best == nullptr || replaces(candidate, *best))) best = &candidate;
  return best != nullptr ? *best : Value();
}

}  // namespace

Value sql_abs(Arguments arguments, const StatementContext&) {
  const Value& value = arguments[0];
  if (value.tag() != ValueTag::Integer) return Value::real(std::fabs(real_argument(value)));
  if (value.as_integer() == std::numeric_limits<int64_t>::min()) throw SqlError(SqlError::IntegerOverflow);
  return Value::integer(std::abs(value.as_integer()));
}

Value sql_sign(Arguments arguments, const StatementContext&) {
  const double value = real_argument(arguments[0]);
  return Value::integer((value > 0) - (value < 0));
}

Value sql_ceil(Arguments arguments, const StatementContext&) {
  if (arguments[0].tag() == ValueTag::Integer) return arguments[0];
  return Value::integer(saturating_integer(std::ceil(real_argument(arguments[0]))));
}

Value sql_floor(Arguments arguments, const StatementContext&) {
  if (arguments[0].tag() == ValueTag::Integer) return arguments[0];
  return Value::integer(saturating_integer(std::floor(real_argument(arguments[0]))));
}

Value sql_sqrt(Arguments arguments, const StatementContext&) {
  const double value = real_argument(arguments[0]);
  return value < 0 ? Value() : Value::real(std::sqrt(value));
}

Value sql_round(Arguments arguments, const StatementContext&) {
  const double value = real_argument(arguments[0]);
  if (arguments.size() == 1) return Value::real(std::round(value));
  if (arguments[1].tag() != ValueTag::Integer) throw type_mismatch("INTEGER", arguments[1]);
  const double factor = power_of_ten(static_cast<int32_t>(arguments[1].as_integer()));
  if (!std::isfinite(value * factor)) return Value::real(value);  // more digits than the number has
  if (factor == 0) return Value::real(0);
  return Value::real(std::round(value * factor) / factor);
}

Value sql_random(Arguments, const StatementContext&) {
  thread_local RandomState state;
  const auto value = static_cast<int64_t>(state.next());
  const bool is_least =
      value == std::numeric_limits<int64_t>::min();  // so that ABS(RANDOM()) always has a value
  return Value::integer(is_least ? std::numeric_limits<int64_t>::max() : value);
}

Value sql_greatest(Arguments arguments, Collation collation) {
  return choose(arguments,
                [&](const Value& c, const Value& best) { return comes_before(best, c, collation); });
}
Value sql_least(Arguments arguments, Collation collation) {
  return choose(arguments,
                [&](const Value& c, const Value& best) { return comes_before(c, best, collation); });
}
Value sql_max(Arguments arguments, Collation collation) { return sql_greatest(arguments, collation); }
Value sql_min(Arguments arguments, Collation collation) {
  return choose(arguments,
                [&](const Value& c, const Value& best) { return !comes_before(best, c, collation); });
}

}  // namespace vorlane
