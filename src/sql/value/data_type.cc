#include "sql/value/data_type.h"

#include <fmt/format.h>

namespace vorlane {
namespace {

struct TagNames {
  const char* sql;
  const char* debug;
};

constexpr TagNames kNames[] = {
    {"NULL", "Null"},           {"INTEGER", "Integer"},   {"REAL", "Real"},   {"TEXT", "Text"},
    {"BLOB", "Blob"},           {"BOOLEAN", "Boolean"},   {"TIME", "Time"},   {"DATE", "Date"},
    {"TIMESTAMP", "Timestamp"}, {"INTERVAL", "Interval"}, {"JSON", "Json"},   {"JSONB", "Jsonb"},
    {"TSVECTOR", "TsVector"},   {"TSQUERY", "TsQuery"},   {"ARRAY", "Array"}, {"VECTOR", "Vector"},
};

}  // namespace

const char* tag_name(ValueTag tag) noexcept { return kNames[static_cast<size_t>(tag)].sql; }
const char* tag_debug_name(ValueTag tag) noexcept { return kNames[static_cast<size_t>(tag)].debug; }

std::string DataType::to_string() const {
  if (tag == ValueTag::Vector) return fmt::format("VECTOR({})", dimension);
  return tag_name(tag);
}

std::string DataType::debug_text() const {
  if (tag == ValueTag::Vector) return fmt::format("Vector {{ dim: {} }}", dimension);
  return tag_debug_name(tag);
}

}  // namespace vorlane
