#pragma once

#include <cstdint>
#include <limits>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "base/block.h"
#include "base/text.h"
#include "sql/value/data_type.h"
#include "sql/value/interval.h"

namespace vorlane {

// -infinity and +infinity of dates and timestamps.
inline constexpr int32_t kDateMinusInfinity = std::numeric_limits<int32_t>::min();
inline constexpr int32_t kDateInfinity = std::numeric_limits<int32_t>::max();
inline constexpr int64_t kTimestampMinusInfinity = std::numeric_limits<int64_t>::min();
inline constexpr int64_t kTimestampInfinity = std::numeric_limits<int64_t>::max();

// How deep arrays may nest, and how many elements a vector may have.
inline constexpr uint32_t kMaxArrayDepth = 1000;
inline constexpr size_t kMaxVectorDimension = 65'535;

// One SQL value. It is immutable in itself: payloads beyond 24 bytes are blocks that copies share. The `as_`
// functions expect the caller to know the tag.
class Value {
 public:
  Value() noexcept : tag_(ValueTag::Null) {}

  static Value integer(int64_t value) noexcept { return Value(ValueTag::Integer, value); }
  static Value real(double value) noexcept {
    Value made(ValueTag::Real);
    made.payload_.real = value;
    return made;
  }
  static Value boolean(bool value) noexcept { return Value(ValueTag::Boolean, value); }
  static Value time(int64_t micros_of_day) noexcept { return Value(ValueTag::Time, micros_of_day); }
  static Value date(int32_t days) noexcept { return Value(ValueTag::Date, days); }
  static Value timestamp(int64_t micros) noexcept { return Value(ValueTag::Timestamp, micros); }
  static Value interval(const Interval& interval) noexcept {
    Value made(ValueTag::Interval);
    made.payload_.interval = interval;
    return made;
  }

  // Both must be UTF-8, the second valid JSON as well.
  static Value text(Text text) noexcept { return Value(ValueTag::Text, std::move(text)); }
  static Value json(Text text) noexcept { return Value(ValueTag::Json, std::move(text)); }

  static Value blob(std::string_view bytes) { return Value(ValueTag::Blob, Block::make(bytes)); }
  static Value jsonb(std::string_view bytes) { return Value(ValueTag::Jsonb, Block::make(bytes)); }
  static Value tsvector(std::string_view bytes) { return Value(ValueTag::TsVector, Block::make(bytes)); }
  static Value tsquery(std::string_view bytes) { return Value(ValueTag::TsQuery, Block::make(bytes)); }

  // Both fail with `InvalidValue` past their limit.
  static Value array(std::vector<Value> elements);
  static Value vector(std::span<const float> elements);

  Value(const Value& other) noexcept {
    copy_bits(other);
    if (shared_) payload_.block->hold();
  }
  Value(Value&& other) noexcept {
    copy_bits(other);
    other.tag_ = ValueTag::Null;
    other.shared_ = false;
  }
  Value& operator=(const Value& other) noexcept { return *this = Value(other); }
  Value& operator=(Value&& other) noexcept {
    if (this != &other) {
      release();
      copy_bits(other);
      other.tag_ = ValueTag::Null;
      other.shared_ = false;
    }
    return *this;
  }
  ~Value() { release(); }

  ValueTag tag() const noexcept { return tag_; }
  bool is_null() const noexcept { return tag_ == ValueTag::Null; }
  DataType data_type() const noexcept;

  int64_t as_integer() const noexcept { return payload_.integer; }
  double as_real() const noexcept { return payload_.real; }
  bool as_boolean() const noexcept { return payload_.integer != 0; }
  int64_t as_time() const noexcept { return payload_.integer; }
  int32_t as_date() const noexcept { return static_cast<int32_t>(payload_.integer); }
  int64_t as_timestamp() const noexcept { return payload_.integer; }
  const Interval& as_interval() const noexcept { return payload_.interval; }

  // Of TEXT and JSON.
  const Text& as_text() const noexcept { return payload_.text; }
  // Of BLOB, JSONB, TSVECTOR and TSQUERY.
  std::string_view as_bytes() const noexcept { return payload_.block->view(); }
  std::span<const Value> as_array() const noexcept;
  std::span<const float> as_vector() const noexcept;

  // Whether both hold the very same block, and so are equal without a look at it.
  bool shares_payload_with(const Value& other) const noexcept {
    return shared_ && other.shared_ && payload_.block == other.payload_.block;
  }

  // The form of diagnostics, such as "Integer(5)".
  std::string debug_text() const;

 private:
  // A text that lies outside keeps its block first, where `block` reads it.
  union Payload {
    Payload() noexcept {}
    ~Payload() {}
    int64_t integer;
    double real;
    Interval interval;
    Text text;
    Block* block;
    uint64_t words[3];
  };

  explicit Value(ValueTag tag) noexcept : tag_(tag) {}
  Value(ValueTag tag, int64_t integer) noexcept : tag_(tag) { payload_.integer = integer; }
  Value(ValueTag tag, Text&& text) noexcept : tag_(tag), shared_(text.outside()) {
    new (&payload_.text) Text(std::move(text));
  }
  Value(ValueTag tag, Block* block) noexcept : tag_(tag), shared_(true) { payload_.block = block; }

  // Word by word, which only atomic loads guarantee: a wider load of a value that was made a moment ago waits
  // until its narrower stores have reached the cache.
  void copy_bits(const Value& other) noexcept {
    for (int i = 0; i < 3; ++i)
      payload_.words[i] = __atomic_load_n(&other.payload_.words[i], __ATOMIC_RELAXED);
    tag_ = other.tag_;
    shared_ = other.shared_;
  }
  void release() noexcept {
    if (shared_) payload_.block->let_go();
  }

  Payload payload_;
  ValueTag tag_;
  bool shared_ = false;  // the payload holds a block
};

static_assert(sizeof(Value) == 32);

using Row = std::vector<Value>;

}  // namespace vorlane
