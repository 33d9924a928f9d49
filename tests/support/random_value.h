#pragma once

#include <bit>
#include <random>

#include "sql/value/value.h"

namespace vorlane {

// Values of any kind, near the edges of their ranges as often as not.
class RandomValues {
 public:
  explicit RandomValues(uint64_t seed) : random_(seed) {}

  uint64_t below(uint64_t limit) { return random_() % limit; }

  int64_t integer() {
    const auto bits = static_cast<int64_t>(random_() >> below(64));
    return below(2) == 0 ? bits : -bits - 1;
  }

  std::string bytes(size_t most) {
    std::string made(below(most + 1), '\0');
    for (char& byte : made) byte = "\0a\xFFz\x01"[below(5)];
    return made;
  }

  // Without a terminator's look-alikes above ASCII, so that it is UTF-8.
  std::string text(size_t most) {
    std::string made(below(most + 1), '\0');
    for (char& byte : made) byte = "\0aB z\x01"[below(6)];
    return made;
  }

  Value value(ValueTag tag, int depth = 0) {
    switch (tag) {
      case ValueTag::Null:
        return Value();
      case ValueTag::Integer:
        return Value::integer(integer());
      case ValueTag::Real: {
        const auto bits = std::bit_cast<double>(random_());
        return Value::real(below(2) == 0 && bits == bits ? bits : static_cast<double>(integer()) / 8);
      }
      case ValueTag::Text:
        return Value::text(text(40));
      case ValueTag::Blob:
        return Value::blob(bytes(40));
      case ValueTag::Boolean:
        return Value::boolean(below(2) == 0);
      case ValueTag::Time:
        return Value::time(static_cast<int64_t>(below(kMicrosPerDay + 1)));
      case ValueTag::Date:
        return Value::date(static_cast<int32_t>(integer()));
      case ValueTag::Timestamp:
        return Value::timestamp(integer());
      case ValueTag::Interval:
        return Value::interval({static_cast<int32_t>(integer()), static_cast<int32_t>(integer()), integer()});
      case ValueTag::Json:
        return Value::json("[" + std::to_string(integer()) + "]");
      case ValueTag::Jsonb:
        return Value::jsonb(bytes(40));
      case ValueTag::TsVector:
        return Value::tsvector(bytes(40));
      case ValueTag::TsQuery:
        return Value::tsquery(bytes(40));
      case ValueTag::Array: {
        std::vector<Value> elements(below(4));
        for (Value& element : elements) element = any(depth + 1);
        return Value::array(std::move(elements));
      }
      case ValueTag::Vector: {
        std::vector<float> elements(below(5));
        for (float& element : elements) element = static_cast<float>(integer()) / 4;
        return Value::vector(elements);
      }
    }
    return Value();
  }

  Value any(int depth = 0) { return value(static_cast<ValueTag>(below(depth < 3 ? 16 : 14)), depth); }

 private:
  std::mt19937_64 random_;
};

}  // namespace vorlane
