#include "sql/planner/key_bounds.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

#include "sql/encoding/key_codec.h"
#include "sql/eval/cast.h"
#include "sql/value/compare.h"

namespace vorlane {
namespace {

constexpr int64_t kLeast = std::numeric_limits<int64_t>::min();
constexpr int64_t kGreatest = std::numeric_limits<int64_t>::max();

// The smallest integer for which the test holds, as it does for all greater ones.
template <class Test>
std::optional<int64_t> first_integer(const Test& holds) {
  if (!holds(kGreatest)) return std::nullopt;
  int64_t low = kLeast, high = kGreatest;
  while (low < high) {
    const int64_t middle =
        low + static_cast<int64_t>((static_cast<uint64_t>(high) - static_cast<uint64_t>(low)) / 2);
    if (holds(middle))
      high = middle;
    else
      low = middle + 1;
  }
  return low;
}

// An integer compares with a REAL as the float next to it, which several large integers share.
std::optional<KeyBound> integer_bound(BinOp op, double constant) {
  if (!std::isfinite(constant)) return std::nullopt;
  const bool behind_equals = op == BinOp::Gt || op == BinOp::LtEq;
  const auto edge = first_integer([&](int64_t value) {
    const auto real = static_cast<double>(value);
    return behind_equals ? real > constant : real >= constant;
  });
  if (!edge) return std::nullopt;
  if (op != BinOp::Eq) {
    const bool is_lower = op == BinOp::Gt || op == BinOp::GtEq;
    return KeyBound{is_lower ? BinOp::GtEq : BinOp::Lt, Value::integer(*edge)};
  }
  const bool is_only_one = static_cast<double>(*edge) == constant &&
                           (*edge == kGreatest || static_cast<double>(*edge + 1) != constant);
  if (!is_only_one) return std::nullopt;
  return KeyBound{op, Value::integer(*edge)};
}

// The two zeros are equal, and neighbours in a tree.
std::optional<KeyBound> real_bound(BinOp op, double constant) {
  if (std::isnan(constant)) return std::nullopt;
  if (constant != 0) return KeyBound{op, Value::real(constant)};
  if (op == BinOp::Eq) return std::nullopt;
  const bool before_zeros = op == BinOp::Lt || op == BinOp::GtEq;
  return KeyBound{op, Value::real(before_zeros ? -0.0 : 0.0)};
}

// A date or time compares with a constant of another type as that converts. But a TIMESTAMP in the middle of
// a day lies between two DATEs. What equals no value of the column stands for itself: no key has it.
std::optional<KeyBound> time_bound(DataType type, BinOp op, const Value& constant) {
  if (constant.is_null()) return std::nullopt;
  auto converted = coerce_to(constant, type);
  const bool is_between = constant.tag() == ValueTag::Timestamp && !coerce_lossless(constant, type);
  if (op == BinOp::Eq) return KeyBound{op, converted && !is_between ? *std::move(converted) : constant};
  if (!converted) return std::nullopt;
  if (is_between) op = op == BinOp::Lt || op == BinOp::LtEq ? BinOp::LtEq : BinOp::Gt;
  return KeyBound{op, *std::move(converted)};
}

// A NaN is neither less nor greater than anything.
bool accepts_nan(const KeyBound& bound) { return bound.op == BinOp::LtEq || bound.op == BinOp::GtEq; }

// All REALs but the NaNs, which lie on both sides of them.
KeyRange range_of_numbers(const std::string& prefix) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  KeyRange numbers{prefix, prefix};
  encode_key_value(Value::real(-kInfinity), numbers.begin);
  encode_key_value(Value::real(kInfinity), numbers.end);
  numbers.end += '\xFF';
  return numbers;
}

// TRUE counts as 1 and FALSE as 0.
std::optional<KeyBound> boolean_bound(BinOp op, const Value& number) {
  for (const bool truth : {false, true})
    if (values_equal(number, Value::integer(truth))) return KeyBound{op, Value::boolean(truth)};
  return std::nullopt;
}

}  // namespace

std::optional<KeyBound> find_key_bound(const TableColumn& column, BinOp op, const Value& constant) {
  const ValueTag type = column.data_type.tag;
  if (is_number(type) && constant.tag() == ValueTag::Boolean)
    return find_key_bound(column, op, Value::integer(constant.as_boolean()));
  switch (type) {
    case ValueTag::Boolean:
      if (constant.tag() != ValueTag::Boolean) return boolean_bound(op, constant);
      break;
    case ValueTag::Integer:
      if (constant.tag() == ValueTag::Integer) return KeyBound{op, constant};
      if (constant.tag() == ValueTag::Real) return integer_bound(op, constant.as_real());
      return std::nullopt;
    case ValueTag::Real:
      if (constant.tag() == ValueTag::Integer)
        return real_bound(op, static_cast<double>(constant.as_integer()));
      if (constant.tag() == ValueTag::Real) return real_bound(op, constant.as_real());
      return std::nullopt;
    case ValueTag::Date:
    case ValueTag::Time:
    case ValueTag::Timestamp:
      return time_bound(column.data_type, op, constant);
    case ValueTag::Array:  // equal arrays can have different keys, those of 1 and 1.0 for example
      return std::nullopt;
    case ValueTag::Jsonb:
    case ValueTag::Vector:
      if (op != BinOp::Eq) return std::nullopt;
      break;
    case ValueTag::Interval:
      if (column.collation != Collation::IntervalLength) return std::nullopt;
      break;
    default:
      break;
  }
  if (constant.data_type() != column.data_type) return std::nullopt;
  return KeyBound{op, normalize_for_collation(column.collation, constant)};
}

void append_key_ranges(const std::string& prefix, ValueTag type, std::span<const KeyBound> bounds,
                       std::vector<KeyRange>& ranges) {
  const char tag = static_cast<char>(stored_tag(type));
  const KeyRange all = {prefix + tag, prefix + static_cast<char>(tag + 1)};
  const KeyRange comparable = type == ValueTag::Real ? range_of_numbers(prefix) : all;

  KeyRange within = comparable;
  for (const KeyBound& bound : bounds) {
    std::string edge = prefix;
    encode_key_value(bound.value, edge);
    if (bound.op == BinOp::Gt || bound.op == BinOp::LtEq) edge += '\xFF';  // behind the keys with this value
    if (bound.op == BinOp::Gt || bound.op == BinOp::GtEq)
      within.begin = std::max(within.begin, std::move(edge));
    else
      within.end = std::min(within.end, std::move(edge));
  }

  const bool with_nan = type == ValueTag::Real && std::ranges::all_of(bounds, accepts_nan);
  if (with_nan) ranges.push_back({all.begin, comparable.begin});
  if (within.begin < within.end) ranges.push_back(std::move(within));
  if (with_nan) ranges.push_back({comparable.end, all.end});
}

}  // namespace vorlane
