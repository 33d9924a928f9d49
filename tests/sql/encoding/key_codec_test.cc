#include "sql/encoding/key_codec.h"

#include <gtest/gtest.h>

#include <limits>

#include "sql/value/compare.h"
#include "sql/value/sql_error.h"
#include "support/hex.h"
#include "support/random_value.h"

namespace vorlane {
namespace {

constexpr int64_t kLeast = std::numeric_limits<int64_t>::min();
constexpr int64_t kMost = std::numeric_limits<int64_t>::max();
const std::string kZeroInside("a\0b", 3);

std::string encoded(const Value& value) { return encode_key_tuple(std::span(&value, 1)); }

TEST(KeyCodec, WritesTheseBytes) {
  const struct {
    Value value;
    const char* bytes;
  } cases[] = {
      {Value(), "00"},
      {Value::blob(kZeroInside), "01 61 00 FF 62 00"},
      {Value::text(kZeroInside), "02 61 00 FF 62 00"},
      {Value::text(""), "02 00"},
      {Value::boolean(true), "03 01"},
      {Value::integer(0), "04 80"},
      {Value::integer(5), "04 81 05"},
      {Value::integer(256), "04 82 01 00"},
      {Value::integer(kMost), "04 88 7F FF FF FF FF FF FF FF"},
      {Value::integer(-1), "04 7F FE"},
      {Value::integer(-255), "04 7F 00"},
      {Value::integer(-256), "04 7E FE FF"},
      {Value::integer(kLeast), "04 78 7F FF FF FF FF FF FF FF"},
      {Value::real(1), "05 BF F0 00 00 00 00 00 00"},
      {Value::real(-1), "05 40 0F FF FF FF FF FF FF"},
      {Value::real(0.0), "05 80 00 00 00 00 00 00 00"},
      {Value::real(-0.0), "05 7F FF FF FF FF FF FF FF"},
      {Value::date(1), "07 81 01"},
      {Value::interval({1, 0, 0}), "09 80 00 00 01 80 00 00 00 80 00 00 00 00 00 00 00"},
      {Value::array({}), "0E 00"},
      {Value::array({Value(), Value::text("x")}), "0E 00 FF 02 78 00 FF 00"},
      {Value::vector({}), "0F 00 FF 00 FF 00"},
  };
  for (const auto& [value, bytes] : cases) {
    const std::string key = encoded(value);
    EXPECT_EQ(to_hex(key), to_hex(from_hex(bytes))) << value.debug_text();
    std::string_view rest = key;
    EXPECT_TRUE(values_identical(decode_key_value(rest), value)) << value.debug_text();
    EXPECT_TRUE(rest.empty());
  }
  std::string collated;
  encode_key_value_collated(Value::text("ABC"), Collation::NoCase, collated);
  encode_key_value_collated(Value::text("a  "), Collation::Rtrim, collated);
  EXPECT_EQ(to_hex(collated), "0261626300026100");
}

TEST(KeyCodec, RefusesTheseBytes) {
  const struct {
    const char *bytes, *message;
  } cases[] = {
      {"", "empty key data"},
      {"1F", "unknown key tag: 0x1f"},
      {"03", "truncated boolean"},
      {"05 00", "truncated real"},
      {"09 00", "truncated interval"},
      {"0F 01 00 FF 00", "truncated vector key"},
      {"02 FE 00", "invalid UTF-8 in key"},
      {"0A FE 00", "invalid UTF-8 in JSON key"},
      {"01 61 00 FF", "unterminated null-escaped string"},
      {"04", "truncated integer"},
      {"04 77", "invalid integer width"},
      {"04 89", "invalid integer width"},
      {"04 82 01", "truncated positive integer"},
      {"04 7E 01", "truncated negative integer"},
      {"04 88 80 00 00 00 00 00 00 00", "positive integer out of range"},
      {"04 78 00 00 00 00 00 00 00 00", "negative integer out of range"},
  };
  for (const auto& [bytes, message] : cases) {
    const std::string key = from_hex(bytes);
    std::string_view rest = key;
    try {
      decode_key_value(rest);
      ADD_FAILURE() << bytes << " is accepted";
    } catch (const SqlError& error) {
      EXPECT_EQ(error.what(), std::string("invalid value: ") + message);
    }
  }

  std::string deep;
  for (uint32_t depth = 0; depth <= kMaxArrayDepth; ++depth) {
    std::string outer;
    encode_key_bytes(StoredTag::Array, deep, outer);
    deep = std::move(outer);
  }
  std::string_view rest = deep;
  EXPECT_THROW(decode_key_value(rest), SqlError);
}

TEST(KeyCodec, SortsLikeTheValues) {
  RandomValues random(7);
  for (const ValueTag tag :
       {ValueTag::Integer, ValueTag::Real, ValueTag::Text, ValueTag::Blob, ValueTag::Boolean, ValueTag::Time,
        ValueTag::Date, ValueTag::Timestamp, ValueTag::Interval}) {
    for (int round = 0; round < 5000; ++round) {
      const Row a = {random.value(tag), random.value(ValueTag::Text)};
      const Row b = {random.below(4) == 0 ? a[0] : random.value(tag), random.value(ValueTag::Text)};
      const std::string key_a = encode_key_tuple(a), key_b = encode_key_tuple(b);
      auto expected = compare_operands(a[0], b[0]);
      if (expected == 0) expected = compare_operands(a[1], b[1]);
      ASSERT_EQ(std::weak_ordering(key_a <=> key_b), expected)
          << a[0].debug_text() << " " << b[0].debug_text();
      EXPECT_EQ(has_key_parts(key_b, encoded(a[0])), values_identical(a[0], b[0]));
    }
  }
}

TEST(KeyCodec, ReadsWhatItWrote) {
  RandomValues random(8);
  for (int round = 0; round < 5000; ++round) {
    const Row values = {random.any(), random.any(), random.any()};
    const std::string key = encode_key_tuple(values);
    const Row read = decode_key_tuple(key, 3);
    std::string_view rest = key;
    for (size_t i = 0; i < 3; ++i) {
      ASSERT_TRUE(values_identical(read[i], values[i])) << values[i].debug_text();
      skip_key_value(rest);
      ASSERT_EQ(rest, encode_key_tuple(std::span(values).subspan(i + 1))) << values[i].debug_text();
    }
  }
}

}  // namespace
}  // namespace vorlane
