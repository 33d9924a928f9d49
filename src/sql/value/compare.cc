#include "sql/value/compare.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "base/hash.h"
#include "sql/json/compare.h"

namespace vorlane {
namespace {

// Values of a lower rank sort before all of a higher one.
constexpr uint8_t kRanks[] = {
    /*Null*/ 0,      /*Integer*/ 2,  /*Real*/ 2,   /*Text*/ 13,
    /*Blob*/ 14,     /*Boolean*/ 1,  /*Time*/ 3,   /*Date*/ 4,
    /*Timestamp*/ 5, /*Interval*/ 6, /*Json*/ 7,   /*Jsonb*/ 8,
    /*TsVector*/ 9,  /*TsQuery*/ 10, /*Array*/ 11,
    /*Vector*/ 12,
};

uint8_t rank_of(const Value& value) noexcept { return kRanks[static_cast<size_t>(value.tag())]; }

double to_double(const Value& number) noexcept {
  return number.tag() == ValueTag::Integer ? static_cast<double>(number.as_integer()) : number.as_real();
}

// A NaN stands beyond every number, on the side of its sign; all others have place 0.
int nan_place(const Value& number) noexcept {
  if (number.tag() != ValueTag::Real || !std::isnan(number.as_real())) return 0;
  return std::signbit(number.as_real()) ? -1 : 1;
}

// The bits of a float as an integer that sorts like IEEE's total order.
int32_t total_order_key(float value) noexcept {
  const auto bits = std::bit_cast<int32_t>(value);
  return bits < 0 ? bits ^ 0x7FFFFFFF : bits;
}

std::weak_ordering compare_vectors(std::span<const float> a, std::span<const float> b) noexcept {
  if (a.size() != b.size()) return a.size() <=> b.size();
  for (size_t i = 0; i < a.size(); ++i)
    if (const auto order = total_order_key(a[i]) <=> total_order_key(b[i]); order != 0) return order;
  return std::weak_ordering::equivalent;
}

using CompareElement = std::weak_ordering(const Value&, const Value&) noexcept;

std::weak_ordering compare_arrays(std::span<const Value> a, std::span<const Value> b,
                                  CompareElement& compare) noexcept {
  for (size_t i = 0; i < std::min(a.size(), b.size()); ++i)
    if (const auto order = compare(a[i], b[i]); order != 0) return order;
  return a.size() <=> b.size();
}

// Two values of one rank that are no numbers.
std::weak_ordering compare_within_rank(const Value& a, const Value& b,
                                       CompareElement& compare_elements) noexcept {
  switch (a.tag()) {
    case ValueTag::Null:
      return std::weak_ordering::equivalent;
    case ValueTag::Text:
    case ValueTag::Json:
      return a.as_text() <=> b.as_text();
    case ValueTag::Blob:
    case ValueTag::Jsonb:
    case ValueTag::TsVector:
    case ValueTag::TsQuery:
      return a.as_bytes() <=> b.as_bytes();
    case ValueTag::Interval:
      return a.as_interval() <=> b.as_interval();
    case ValueTag::Array:
      return compare_arrays(a.as_array(), b.as_array(), compare_elements);
    case ValueTag::Vector:
      return compare_vectors(a.as_vector(), b.as_vector());
    default:
      return a.as_integer() <=> b.as_integer();
  }
}

bool arrays_equal(const Value& a, const Value& b) noexcept {
  return a.shares_payload_with(b) || rows_equal(a.as_array(), b.as_array());
}

bool vectors_equal(const Value& a, const Value& b) noexcept {
  const auto as_bytes = [](std::span<const float> elements) {
    return std::string_view(reinterpret_cast<const char*>(elements.data()), elements.size_bytes());
  };
  return as_bytes(a.as_vector()) == as_bytes(b.as_vector());
}

uint64_t hash_payload(const Value& value) noexcept {
  switch (value.tag()) {
    case ValueTag::Null:
      return 0;
    case ValueTag::Integer:
    case ValueTag::Real: {
      const double number = to_double(value);
      return number == 0 ? 0 : std::bit_cast<uint64_t>(number);
    }
    case ValueTag::Text:
    case ValueTag::Json:
      return hash_bytes(value.as_text());
    case ValueTag::Blob:
    case ValueTag::Jsonb:
    case ValueTag::TsVector:
    case ValueTag::TsQuery:
      return hash_bytes(value.as_bytes());
    case ValueTag::Interval: {
      const Interval& interval = value.as_interval();
      return combine_hash(combine_hash(interval.months, interval.days), interval.micros);
    }
    case ValueTag::Array:
      return hash_row(value.as_array());
    case ValueTag::Vector: {
      const auto elements = value.as_vector();
      return hash_bytes({reinterpret_cast<const char*>(elements.data()), elements.size_bytes()});
    }
    default:
      return value.as_integer();
  }
}

}  // namespace

std::partial_ordering compare_numbers(const Value& a, const Value& b) noexcept {
  if (a.tag() == ValueTag::Integer && b.tag() == ValueTag::Integer) return a.as_integer() <=> b.as_integer();
  if (!is_number(a.tag()) || !is_number(b.tag())) return std::partial_ordering::unordered;
  return to_double(a) <=> to_double(b);
}

std::weak_ordering compare_operands(const Value& a, const Value& b) noexcept {
  if (rank_of(a) != rank_of(b)) return rank_of(a) <=> rank_of(b);
  if (a.tag() == ValueTag::Jsonb) return compare_jsonb(a.as_bytes(), b.as_bytes());
  if (!is_number(a.tag())) return compare_within_rank(a, b, compare_operands);
  const std::partial_ordering order = compare_numbers(a, b);
  if (order < 0) return std::weak_ordering::less;
  return order > 0 ? std::weak_ordering::greater : std::weak_ordering::equivalent;
}

std::weak_ordering compare_values(const Value& a, const Value& b) noexcept {
  if (rank_of(a) != rank_of(b)) return rank_of(a) <=> rank_of(b);
  if (is_number(a.tag())) {
    const int place_a = nan_place(a), place_b = nan_place(b);
    return place_a != place_b ? std::weak_ordering(place_a <=> place_b) : compare_operands(a, b);
  }
  if (a.tag() == ValueTag::Interval) {
    const __int128 length_a = a.as_interval().length(), length_b = b.as_interval().length();
    if (length_a == length_b) return std::weak_ordering::equivalent;
    return length_a < length_b ? std::weak_ordering::less : std::weak_ordering::greater;
  }
  // 1 and 1.0 in JSONB are two groups, which their bytes put in order.
  if (a.tag() == ValueTag::Jsonb)
    if (const auto order = compare_operands(a, b); order != 0) return order;
  return compare_within_rank(a, b, compare_values);
}

bool values_equal(const Value& a, const Value& b) noexcept {
  if (is_number(a.tag()) && is_number(b.tag())) return compare_numbers(a, b) == 0;
  if (a.tag() != b.tag()) return false;
  switch (a.tag()) {
    case ValueTag::Array:
      return arrays_equal(a, b);
    case ValueTag::Vector:
      return vectors_equal(a, b);
    default:
      return a.shares_payload_with(b) || compare_within_rank(a, b, compare_operands) == 0;
  }
}

bool rows_equal(std::span<const Value> a, std::span<const Value> b) noexcept {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(), values_equal);
}

bool values_identical(const Value& a, const Value& b) noexcept {
  if (a.tag() != b.tag()) return false;
  if (a.tag() == ValueTag::Real)
    return std::bit_cast<uint64_t>(a.as_real()) == std::bit_cast<uint64_t>(b.as_real());
  if (a.tag() != ValueTag::Array) return values_equal(a, b);
  const auto in_a = a.as_array(), in_b = b.as_array();
  return a.shares_payload_with(b) ||
         std::equal(in_a.begin(), in_a.end(), in_b.begin(), in_b.end(), values_identical);
}

uint64_t hash_value(const Value& value) noexcept { return combine_hash(rank_of(value), hash_payload(value)); }

uint64_t hash_row(std::span<const Value> row) noexcept {
  uint64_t hash = row.size();
  for (const Value& value : row) hash = combine_hash(hash, hash_value(value));
  return hash;
}

Value normalize_for_collation(Collation collation, const Value& value) {
  if (value.tag() == ValueTag::Text) return Value::text(collation_key_text(collation, value.as_text()));
  if (value.tag() == ValueTag::Interval && collation == Collation::IntervalLength)
    return Value::interval(canonical_interval(value.as_interval()));
  return value;
}

}  // namespace vorlane
