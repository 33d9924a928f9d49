#pragma once

#include <cstdint>
#include <string>

namespace vorlane {

// The kinds of SQL values, and of columns that hold them.
enum class ValueTag : uint8_t {
  Null,
  Integer,
  Real,
  Text,
  Blob,
  Boolean,
  Time,
  Date,
  Timestamp,
  Interval,
  Json,
  Jsonb,
  TsVector,
  TsQuery,
  Array,
  Vector,
};

constexpr bool is_number(ValueTag type) noexcept {
  return type == ValueTag::Integer || type == ValueTag::Real;
}
constexpr bool is_temporal(ValueTag type) noexcept {
  return type >= ValueTag::Time && type <= ValueTag::Interval;
}

// The declared type of a column, of a CAST and of a coercion.
struct DataType {
  ValueTag tag = ValueTag::Null;
  uint16_t dimension = 0;  // of a VECTOR; 0 for every other type

  constexpr DataType() = default;
  constexpr DataType(ValueTag tag, uint16_t dimension = 0) : tag(tag), dimension(dimension) {}  // NOLINT

  bool operator==(const DataType&) const = default;

  // The spelling in SQL and in messages, such as "VECTOR(3)".
  std::string to_string() const;
  // The name in diagnostics, such as "Vector { dim: 3 }".
  std::string debug_text() const;
};

const char* tag_name(ValueTag tag) noexcept;        // "INTEGER"
const char* tag_debug_name(ValueTag tag) noexcept;  // "Integer"

}  // namespace vorlane
