#include "sql/eval/operators.h"

#include <fmt/format.h>

#include <cmath>
#include <optional>
#include <string>

#include "sql/datetime/arithmetic.h"
#include "sql/datetime/calendar.h"
#include "sql/eval/cast.h"
#include "sql/eval/kernels.h"
#include "sql/fts/tsvector.h"
#include "sql/json/convert.h"
#include "sql/json/operators.h"
#include "sql/value/compare.h"
#include "sql/value/sql_error.h"
#include "sql/value/type_mismatch.h"
#include "sql/value/value_text.h"

namespace vorlane {
namespace {

[[noreturn]] void mismatch(const char* expected, const Value& left, const Value& right) {
  throw SqlError(SqlError::TypeMismatch, expected,
                 fmt::format("{} and {}", left.data_type().to_string(), right.data_type().to_string()));
}

[[noreturn]] void refuse_distance(const Value& left, const Value& right) {
  const bool has_array = left.tag() == ValueTag::Array || right.tag() == ValueTag::Array;
  throw SqlError(SqlError::TypeMismatch, "VECTOR",
                 fmt::format("{} vs {}{}", left.data_type().to_string(), right.data_type().to_string(),
                             has_array ? kHowToPassVector : ""));
}

Truth logic_operand(const Value& value) {
  if (value.is_null()) return std::nullopt;
  if (value.tag() != ValueTag::Integer && value.tag() != ValueTag::Boolean)
    throw type_mismatch("BOOLEAN", value);
  return is_true(value);
}

Value combine_logic(const Value& left, BinOp op, const Value& right) {
  const Truth a = logic_operand(left), b = logic_operand(right);
  const Truth combined = combine_truths(a, b, op == BinOp::Or);
  return combined ? Value::boolean(*combined) : Value();
}

void check_divisor(const Value& divisor) {
  const bool is_zero = (divisor.tag() == ValueTag::Integer && divisor.as_integer() == 0) ||
                       (divisor.tag() == ValueTag::Real && divisor.as_real() == 0);
  if (is_zero) throw SqlError(SqlError::DivisionByZero);
}

template <class Operation>
Value eval_arithmetic(const Value& left, const Value& right) {
  if (Operation::kDivides) check_divisor(right);
  const bool left_integer = left.tag() == ValueTag::Integer, right_integer = right.tag() == ValueTag::Integer;
  if (left_integer && right_integer) {
    int64_t result;
    if (Operation::overflows(left.as_integer(), right.as_integer(), result))
      throw SqlError(SqlError::IntegerOverflow);
    return Value::integer(result);
  }
  if ((!left_integer && left.tag() != ValueTag::Real) || (!right_integer && right.tag() != ValueTag::Real))
    mismatch("numeric", left, right);
  return Value::real(
      Operation::apply(left_integer ? static_cast<double>(left.as_integer()) : left.as_real(),
                       right_integer ? static_cast<double>(right.as_integer()) : right.as_real()));
}

// What + - * / mean where a date, time or interval takes part. Nothing for pairs without a meaning: the
// general rules refuse them.
std::optional<Value> temporal_arithmetic(const Value& left, BinOp op, const Value& right) {
  using enum ValueTag;
  const ValueTag a = left.tag(), b = right.tag();
  const bool adds = op == BinOp::Add;
  if (adds || op == BinOp::Sub) {
    if (a == Real || b == Real)
      mismatch("INTEGER or INTERVAL for date/time arithmetic (use CAST for REAL)", left, right);
    if ((a == Timestamp && b == Integer) || (adds && a == Integer && b == Timestamp))
      mismatch("INTERVAL (use CAST or explicit unit)", left, right);
    if (adds && (a == Integer || a == Interval) && (b == Date || b == Timestamp))
      return temporal_arithmetic(right, op, left);
  }
  const auto interval = [&] { return adds ? right.as_interval() : interval_negate(right.as_interval()); };

  if (adds || op == BinOp::Sub) {
    if (a == Time && b == Interval) return Value::time(time_add_interval(left.as_time(), interval()));
    if (a == Date && b == Interval) return Value::timestamp(date_add_interval(left.as_date(), interval()));
    if (a == Timestamp && b == Interval)
      return Value::timestamp(timestamp_add_interval(left.as_timestamp(), interval()));
    if (a == Date && b == Integer)
      return Value::date(adds ? date_add_days(left.as_date(), right.as_integer())
                              : date_sub_days(left.as_date(), right.as_integer()));
    if (a == Interval && b == Interval)
      return Value::interval(adds ? interval_add(left.as_interval(), right.as_interval())
                                  : interval_sub(left.as_interval(), right.as_interval()));
  }
  if (op == BinOp::Sub) {
    if (a == Time && b == Time) return Value::interval({0, 0, left.as_time() - right.as_time()});
    if (a == Date && b == Date) return Value::integer(date_diff_days(left.as_date(), right.as_date()));
    if (a == Timestamp && b == Timestamp)
      return Value::interval(timestamp_diff(left.as_timestamp(), right.as_timestamp()));
  }
  if (op == BinOp::Mul) {
    if (a == Interval && b == Integer)
      return Value::interval(interval_mul_int(left.as_interval(), right.as_integer()));
    if (a == Interval && b == Real)
      return Value::interval(interval_scale(left.as_interval(), right.as_real()));
    if ((a == Integer || a == Real) && b == Interval) return temporal_arithmetic(right, op, left);
  }
  if (op == BinOp::Div && a == Interval) {
    if (b == Integer)
      return Value::interval(interval_divide(left.as_interval(), static_cast<double>(right.as_integer())));
    if (b == Real) return Value::interval(interval_divide(left.as_interval(), right.as_real()));
  }
  return std::nullopt;
}

// Of a DATE with a TIMESTAMP. By the day first, since no TIMESTAMP reaches as far as the last DATE.
std::weak_ordering compare_midnight(int32_t date, int64_t timestamp) noexcept {
  const int32_t day = timestamp_to_date(timestamp);
  if (date != day || is_infinite_date(day)) return date <=> day;
  return 0 <=> split_timestamp(timestamp).micros;
}

// A date, time or interval compared with a value of another kind, which is converted where it can be. Nothing
// where the general rules hold.
std::optional<std::weak_ordering> compare_temporal(const Value& left, const Value& right) {
  using enum ValueTag;
  const ValueTag a = left.tag(), b = right.tag();
  if (a == Interval && b == Interval) return compare_values(left, right);
  const auto compare_as = [&](ValueTag type) -> std::optional<std::weak_ordering> {
    const std::optional<Value> x = coerce_to(left, type), y = coerce_to(right, type);
    if (!x || !y) return std::nullopt;
    return compare_values(*x, *y);
  };
  if (a == Date && b == Timestamp) return compare_midnight(left.as_date(), right.as_timestamp());
  if (a == Timestamp && b == Date) return 0 <=> compare_midnight(right.as_date(), left.as_timestamp());
  if (is_temporal(a) && is_temporal(b)) return std::nullopt;
  return compare_as(is_temporal(a) ? a : b);
}

Value compare(const Value& left, BinOp op, const Value& right) {
  // Beside a number, TRUE counts as 1 and FALSE as 0.
  if (left.tag() == ValueTag::Boolean && is_number(right.tag()))
    return Value::boolean(comparison_holds(Value::integer(left.as_boolean()), op, right));
  if (right.tag() == ValueTag::Boolean && is_number(left.tag()))
    return Value::boolean(comparison_holds(left, op, Value::integer(right.as_boolean())));
  if (is_temporal(left.tag()) || is_temporal(right.tag()))
    if (const auto order = compare_temporal(left, right))
      return Value::boolean(ordering_satisfies(op, *order));
  return Value::boolean(comparison_holds(left, op, right));
}

Value concat(const Value& left, const Value& right, const StatementContext& context) {
  if (left.tag() == ValueTag::TsVector && right.tag() == ValueTag::TsVector)
    return Value::tsvector(tsvector_concat(left.as_bytes(), right.as_bytes(), context.cancel));
  if (holds_json(left) || holds_json(right)) return eval_json_concat(left, right, context.cancel);
  return Value::text(value_to_text(left, context.cancel) + value_to_text(right, context.cancel));
}

Value arithmetic(const Value& left, BinOp op, const Value& right, const StatementContext& context) {
  if (is_temporal(left.tag()) || is_temporal(right.tag()))
    if (auto result = temporal_arithmetic(left, op, right)) return *std::move(result);
  switch (op) {
    case BinOp::Add:
      return eval_arithmetic<Addition>(left, right);
    case BinOp::Sub:
      return holds_json(left) ? eval_json_minus(left, right, context.cancel)
                              : eval_arithmetic<Subtraction>(left, right);
    case BinOp::Mul:
      return eval_arithmetic<Multiplication>(left, right);
    case BinOp::Div:
      return eval_arithmetic<Division>(left, right);
    default:
      return eval_arithmetic<Remainder>(left, right);
  }
}

// A double with the operators of SQL, which leave the same NaN on every processor, but take twice the time.
struct SettledReal {
  double value = 0;

  explicit operator double() const { return value; }
  SettledReal operator+(SettledReal other) const { return {Addition::apply(value, other.value)}; }
  SettledReal operator-(SettledReal other) const { return {Subtraction::apply(value, other.value)}; }
  SettledReal operator*(SettledReal other) const { return {Multiplication::apply(value, other.value)}; }
  SettledReal operator/(SettledReal other) const { return {Division::apply(value, other.value)}; }
};

// Nothing where a vector has no direction to compare.
template <class Real>
std::optional<double> measure_distance(std::span<const float> a, std::span<const float> b, Metric metric) {
  Real squares{}, dot{}, squares_a{}, squares_b{};
  for (size_t i = 0; i < a.size(); ++i) {
    const Real x{a[i]}, y{b[i]};
    squares = squares + (x - y) * (x - y);
    dot = dot + x * y;
    squares_a = squares_a + x * x;
    squares_b = squares_b + y * y;
  }
  const auto root = [](Real square) { return Real{std::sqrt(static_cast<double>(square))}; };
  if (metric == Metric::L2) return static_cast<double>(root(squares));
  if (metric == Metric::Inner) return -static_cast<double>(dot);
  const Real lengths = root(squares_a) * root(squares_b);
  if (static_cast<double>(lengths) == 0) return std::nullopt;
  return static_cast<double>(Real{1} - dot / lengths);
}

}  // namespace

bool comparison_holds(const Value& left, BinOp op, const Value& right) noexcept {
  if (left.tag() == ValueTag::Array && right.tag() == ValueTag::Array)
    return ordering_satisfies(op, compare_values(left, right));
  if (op == BinOp::Eq) return values_equal(left, right);
  if (op == BinOp::NotEq) return !values_equal(left, right);
  return ordering_satisfies(op, compare_operands(left, right));
}

Value eval_vector_distance(const Value& left, const Value& right, Metric metric) {
  if (left.is_null() || right.is_null()) return Value();
  if (left.tag() != ValueTag::Vector || right.tag() != ValueTag::Vector) refuse_distance(left, right);
  const auto a = left.as_vector(), b = right.as_vector();
  if (a.size() != b.size())
    throw invalid_value(fmt::format("vector dimension mismatch: {} vs {}", a.size(), b.size()));

  std::optional<double> distance = measure_distance<double>(a, b, metric);
  if (distance && std::isnan(*distance)) distance = measure_distance<SettledReal>(a, b, metric);
  return distance ? Value::real(*distance) : Value();
}

Value eval_binary_op(const Value& left, BinOp op, const Value& right, const StatementContext& context) {
  if (op == BinOp::And || op == BinOp::Or) return combine_logic(left, op, right);
  if (left.is_null() || right.is_null()) return Value();
  if (is_comparison(op)) return compare(left, op, right);
  if (op <= BinOp::Mod) return arithmetic(left, op, right, context);
  if (op == BinOp::Concat) return concat(left, right, context);
  if (op >= BinOp::VectorL2)
    return eval_vector_distance(
        left, right, static_cast<Metric>(static_cast<int>(op) - static_cast<int>(BinOp::VectorL2)));
  return eval_json_op(left, op, right, context);
}

}  // namespace vorlane
