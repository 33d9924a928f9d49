#include "sql/encoding/key_codec.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>

#include "base/byte_order.h"
#include "base/utf8.h"
#include "sql/encoding/vector_bytes.h"
#include "sql/value/check_stack.h"
#include "sql/value/compare.h"
#include "sql/value/sql_error.h"
#include "sql/value/take_bytes.h"

namespace vorlane {
namespace {

constexpr uint32_t kSign32 = 0x8000'0000;
constexpr uint64_t kSign64 = 0x8000'0000'0000'0000;

int significant_bytes(uint64_t value) noexcept { return (64 - std::countl_zero(value) + 7) / 8; }

void encode_real(double value, std::string& key) {
  const auto bits = std::bit_cast<uint64_t>(value);
  append_be<uint64_t>(key, (bits & kSign64) != 0 ? ~bits : bits | kSign64);
}

double decode_real(std::string_view& key) {
  const auto bits = load_be<uint64_t>(take_bytes(key, 8, "truncated real").data());
  return std::bit_cast<double>((bits & kSign64) != 0 ? bits & ~kSign64 : ~bits);
}

void encode_interval(const Interval& interval, std::string& key) {
  append_be<uint32_t>(key, static_cast<uint32_t>(interval.months) ^ kSign32);
  append_be<uint32_t>(key, static_cast<uint32_t>(interval.days) ^ kSign32);
  append_be<uint64_t>(key, static_cast<uint64_t>(interval.micros) ^ kSign64);
}

Interval decode_interval(std::string_view& key) {
  const char* bytes = take_bytes(key, 16, "truncated interval").data();
  return {static_cast<int32_t>(load_be<uint32_t>(bytes) ^ kSign32),
          static_cast<int32_t>(load_be<uint32_t>(bytes + 4) ^ kSign32),
          static_cast<int64_t>(load_be<uint64_t>(bytes + 8) ^ kSign64)};
}

std::string decode_utf8(std::string_view& key, const char* message) {
  std::string text = decode_key_bytes(key);
  if (!is_utf8(text)) throw invalid_value(message);
  return text;
}

Value decode_value(std::string_view& key, uint32_t array_depth);

Value decode_array(std::string_view& key, uint32_t array_depth) {
  if (array_depth > kMaxArrayDepth) throw invalid_value("recursion limit exceeded");
  check_stack();
  const std::string encoded = decode_key_bytes(key);
  std::vector<Value> elements;
  for (std::string_view rest = encoded; !rest.empty();) elements.push_back(decode_value(rest, array_depth));
  return Value::array(std::move(elements));
}

Value decode_vector(std::string_view& key) {
  const std::string encoded = decode_key_bytes(key);
  if (encoded.size() < 2 || encoded.size() != vector_byte_size(load_le<uint16_t>(encoded.data())))
    throw invalid_value("truncated vector key");
  return vector_from_bytes(encoded);
}

[[noreturn]] void refuse_tag(StoredTag tag) {
  throw invalid_value(fmt::format("unknown key tag: {:#04x}", static_cast<uint8_t>(tag)));
}

// How many bytes an integer has behind its marker.
int integer_size(int marker) {
  if (marker < kZeroMarker - 8 || marker > kZeroMarker + 8) throw invalid_value("invalid integer width");
  return std::abs(marker - kZeroMarker);
}

void skip_escaped_bytes(std::string_view& key) {
  for (bool ended = false; !ended;) {
    const size_t zero = key.find('\0');
    if (zero == std::string_view::npos) throw invalid_value("unterminated null-escaped string");
    ended = zero + 1 == key.size() || key[zero + 1] != '\xFF';
    key.remove_prefix(zero + 1);
  }
}

// `array_depth` counts the arrays around the value.
Value decode_value(std::string_view& key, uint32_t array_depth) {
  const auto tag = static_cast<StoredTag>(take_number<uint8_t>(key, "empty key data"));
  switch (tag) {
    case StoredTag::Null:
      return Value();
    case StoredTag::Blob:
      return Value::blob(decode_key_bytes(key));
    case StoredTag::Text:
      return Value::text(decode_utf8(key, "invalid UTF-8 in key"));
    case StoredTag::Boolean:
      return Value::boolean(take_number<uint8_t>(key, "truncated boolean") != 0);
    case StoredTag::Integer:
      return Value::integer(decode_key_integer(key));
    case StoredTag::Real:
      return Value::real(decode_real(key));
    case StoredTag::Time:
      return Value::time(decode_key_integer(key));
    case StoredTag::Date:
      return Value::date(static_cast<int32_t>(
          std::clamp<int64_t>(decode_key_integer(key), kDateMinusInfinity, kDateInfinity)));
    case StoredTag::Timestamp:
      return Value::timestamp(decode_key_integer(key));
    case StoredTag::Interval:
      return Value::interval(decode_interval(key));
    case StoredTag::Json:
      return Value::json(decode_utf8(key, "invalid UTF-8 in JSON key"));
    case StoredTag::Jsonb:
      return Value::jsonb(decode_key_bytes(key));
    case StoredTag::TsVector:
      return Value::tsvector(decode_key_bytes(key));
    case StoredTag::TsQuery:
      return Value::tsquery(decode_key_bytes(key));
    case StoredTag::Array:
      return decode_array(key, array_depth + 1);
    case StoredTag::Vector:
      return decode_vector(key);
  }
  refuse_tag(tag);
}

}  // namespace

void encode_key_integer(StoredTag tag, int64_t value, std::string& key) {
  const bool negative = value < 0;
  const uint64_t magnitude = negative ? 0 - static_cast<uint64_t>(value) : static_cast<uint64_t>(value);
  const int size = significant_bytes(magnitude);
  char bytes[10] = {static_cast<char>(tag),
                    static_cast<char>(negative ? kZeroMarker - size : kZeroMarker + size)};
  store_be<uint64_t>(bytes + 2, std::rotr(negative ? ~magnitude : magnitude, 8 * size));
  key.append(bytes, 2 + size);
}

int64_t decode_key_integer(std::string_view& key) {
  const int marker = take_number<uint8_t>(key, "truncated integer");
  const int size = integer_size(marker);
  const bool negative = marker < kZeroMarker;
  const std::string_view bytes =
      take_bytes(key, size, negative ? "truncated negative integer" : "truncated positive integer");

  uint64_t magnitude = 0;
  for (const char byte : bytes) magnitude = magnitude << 8 | static_cast<uint8_t>(negative ? ~byte : byte);
  if (!negative) {
    if (magnitude >= kSign64) throw invalid_value("positive integer out of range");
    return static_cast<int64_t>(magnitude);
  }
  if (magnitude > kSign64) throw invalid_value("negative integer out of range");
  return static_cast<int64_t>(0 - magnitude);
}

// A zero byte in the data becomes 00 FF; a single 00 ends it. So a text sorts before every longer one it
// begins.
void encode_key_bytes(StoredTag tag, std::string_view bytes, std::string& key) {
  key += static_cast<char>(tag);
  for (size_t zero; (zero = bytes.find('\0')) != std::string_view::npos; bytes.remove_prefix(zero + 1))
    key.append(bytes.data(), zero + 1) += '\xFF';
  key.append(bytes) += '\0';
}

std::string decode_key_bytes(std::string_view& key) {
  std::string bytes;
  for (;;) {
    const size_t zero = key.find('\0');
    if (zero == std::string_view::npos) throw invalid_value("unterminated null-escaped string");
    bytes.append(key.data(), zero);
    const bool escaped = zero + 1 < key.size() && key[zero + 1] == '\xFF';
    key.remove_prefix(zero + 1 + escaped);
    if (!escaped) return bytes;
    bytes += '\0';
  }
}

void skip_key_value(std::string_view& key) {
  const auto tag = static_cast<StoredTag>(take_number<uint8_t>(key, "empty key data"));
  switch (tag) {
    case StoredTag::Null:
      return;
    case StoredTag::Boolean:
      take_bytes(key, 1, "truncated boolean");
      return;
    case StoredTag::Integer:
    case StoredTag::Time:
    case StoredTag::Date:
    case StoredTag::Timestamp: {
      const int marker = take_number<uint8_t>(key, "truncated integer");
      take_bytes(key, integer_size(marker), "truncated integer");
      return;
    }
    case StoredTag::Real:
      take_bytes(key, 8, "truncated real");
      return;
    case StoredTag::Interval:
      take_bytes(key, 16, "truncated interval");
      return;
    default:
      if (tag > StoredTag::Vector) refuse_tag(tag);
      skip_escaped_bytes(key);
  }
}

void encode_key_value(const Value& value, std::string& key) {
  const StoredTag tag = stored_tag(value.tag());
  switch (tag) {
    case StoredTag::Null:
      key += '\0';
      return;
    case StoredTag::Boolean:
      key += static_cast<char>(tag);
      key += static_cast<char>(value.as_boolean());
      return;
    case StoredTag::Integer:
    case StoredTag::Time:
    case StoredTag::Timestamp:
      encode_key_integer(tag, value.as_integer(), key);
      return;
    case StoredTag::Date:
      encode_key_integer(tag, value.as_date(), key);
      return;
    case StoredTag::Real:
      key += static_cast<char>(tag);
      encode_real(value.as_real(), key);
      return;
    case StoredTag::Interval:
      key += static_cast<char>(tag);
      encode_interval(value.as_interval(), key);
      return;
    case StoredTag::Text:
    case StoredTag::Json:
      encode_key_bytes(tag, value.as_text(), key);
      return;
    case StoredTag::Blob:
    case StoredTag::Jsonb:
    case StoredTag::TsVector:
    case StoredTag::TsQuery:
      encode_key_bytes(tag, value.as_bytes(), key);
      return;
    case StoredTag::Array:
      check_stack();
      encode_key_bytes(tag, encode_key_tuple(value.as_array()), key);
      return;
    case StoredTag::Vector: {
      std::string bytes(vector_byte_size(value.as_vector().size()), '\0');
      write_vector_bytes(value.as_vector(), bytes.data());
      encode_key_bytes(tag, bytes, key);
      return;
    }
  }
}

void encode_key_value_collated(const Value& value, Collation collation, std::string& key) {
  if (collation == Collation::Binary)
    encode_key_value(value, key);
  else
    encode_key_value(normalize_for_collation(collation, value), key);
}

std::string encode_key_tuple(std::span<const Value> values) {
  std::string key;
  for (const Value& value : values) encode_key_value(value, key);
  return key;
}

Value decode_key_value(std::string_view& key) { return decode_value(key, 0); }

Row decode_key_tuple(std::string_view key, size_t count) {
  Row values;
  for (size_t i = 0; i < count; ++i) values.push_back(decode_key_value(key));
  return values;
}

}  // namespace vorlane
