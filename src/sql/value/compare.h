#pragma once

#include <compare>
#include <span>

#include "sql/value/collation.h"
#include "sql/value/value.h"

namespace vorlane {

// Two orders live side by side. `compare_operands` is what `<` and its kin mean: a NaN equals every number,
// and in JSONB 1 equals 1.0. `compare_values` sorts, groups and finds extremes: there a NaN has a place of
// its own, JSONB is equal where `values_equal` says so, and intervals and arrays compare by length of time.
// In both, an INTEGER and a REAL compare as floats, so neither is safe for the standard library's sort, maps
// or heaps; `base/sort.h` is.

std::weak_ordering compare_operands(const Value& a, const Value& b) noexcept;
std::weak_ordering compare_values(const Value& a, const Value& b) noexcept;

// Texts under their collation, everything else by compare_values.
inline std::weak_ordering compare_values_collated(Collation collation, const Value& a,
                                                  const Value& b) noexcept {
  if (collation != Collation::Binary && a.tag() == ValueTag::Text && b.tag() == ValueTag::Text)
    return compare_text_collated(collation, a.as_text(), b.as_text());
  return compare_values(a, b);
}

// Up to here, on both sides of 0, a REAL equals one INTEGER at most.
inline constexpr int64_t kLargestExactReal = (int64_t{1} << 53) - 1;

// Of INTEGER and REAL; any other operand, and a NaN, is unordered.
std::partial_ordering compare_numbers(const Value& a, const Value& b) noexcept;

// The equality of grouping, of DISTINCT and, between values of one kind, of `=`: a NULL equals a NULL, a NaN
// nothing.
bool values_equal(const Value& a, const Value& b) noexcept;
bool rows_equal(std::span<const Value> a, std::span<const Value> b) noexcept;

// Nothing at all distinguishes the two: the same type and the same bits. An UPDATE to such a value changes
// nothing.
bool values_identical(const Value& a, const Value& b) noexcept;

// Agrees with values_equal.
uint64_t hash_value(const Value& value) noexcept;
uint64_t hash_row(std::span<const Value> row) noexcept;

// A value that equals and hashes like every other one that is equal to it under the collation.
Value normalize_for_collation(Collation collation, const Value& value);

// What WHERE, HAVING, WHEN and partial indexes accept: everything but NULL, INTEGER 0 and FALSE.
inline bool is_true(const Value& value) noexcept {
  switch (value.tag()) {
    case ValueTag::Null:
      return false;
    case ValueTag::Integer:
      return value.as_integer() != 0;
    case ValueTag::Boolean:
      return value.as_boolean();
    default:
      return true;
  }
}

}  // namespace vorlane
