#include "sql/eval/cast.h"

#include <fmt/format.h>

#include <bit>
#include <cmath>

#include "base/ascii.h"
#include "base/cancel.h"
#include "base/utf8.h"
#include "json/read.h"
#include "sql/datetime/arithmetic.h"
#include "sql/datetime/interval_literal.h"
#include "sql/datetime/literals.h"
#include "sql/fts/tsquery.h"
#include "sql/fts/tsvector.h"
#include "sql/json/jsonb.h"
#include "sql/value/number_text.h"
#include "sql/value/sql_error.h"
#include "sql/value/type_mismatch.h"
#include "sql/value/value_text.h"

namespace vorlane {
namespace {

template <class T, class Make>
std::optional<Value> made(const std::optional<T>& found, Make make) {
  if (!found) return std::nullopt;
  return make(*found);
}

// INTEGER to another type: counts of days, seconds or microseconds where the type has such a unit.
std::optional<Value> coerce_integer(int64_t value, ValueTag target) {
  switch (target) {
    case ValueTag::Real:
      return Value::real(static_cast<double>(value));
    case ValueTag::Boolean:
      return Value::boolean(value != 0);
    case ValueTag::Time:
      if (value < 0 || value > kMicrosPerDay) return std::nullopt;
      return Value::time(value);
    case ValueTag::Date:
      if (value <= kDateMinusInfinity || value >= kDateInfinity) return std::nullopt;
      return Value::date(static_cast<int32_t>(value));
    case ValueTag::Timestamp: {
      int64_t micros;
      if (__builtin_mul_overflow(value, kMicrosPerSecond, &micros)) return std::nullopt;
      return Value::timestamp(micros);
    }
    case ValueTag::Interval:
      if (value != static_cast<int32_t>(value)) return std::nullopt;
      return Value::interval({0, static_cast<int32_t>(value), 0});
    default:
      return std::nullopt;
  }
}

std::optional<Value> text_to_jsonb(std::string_view text) {
  return made(jsonb_from_text(text), Value::jsonb);
}

std::optional<Value> coerce_text(const Text& text, ValueTag target) {
  switch (target) {
    case ValueTag::Time:
      return made(try_parse_time_literal(text), Value::time);
    case ValueTag::Date:
      return made(try_parse_date_literal(text), Value::date);
    case ValueTag::Timestamp:
      return made(try_parse_timestamp_literal(text), Value::timestamp);
    case ValueTag::Interval:
      return made(try_parse_interval_literal(text), Value::interval);
    case ValueTag::Json:
      if (find_json_error(text)) return std::nullopt;
      return Value::json(text);
    case ValueTag::Jsonb:
      return text_to_jsonb(text);
    default:
      return std::nullopt;
  }
}

std::optional<Value> coerce_date(int32_t date, ValueTag target) {
  if (target == ValueTag::Timestamp) return made(try_date_to_timestamp(date), Value::timestamp);
  if (target == ValueTag::Integer && !is_infinite_date(date)) return Value::integer(date);
  return std::nullopt;
}

std::optional<Value> coerce_timestamp(int64_t timestamp, ValueTag target) {
  if (target == ValueTag::Date) return Value::date(timestamp_to_date(timestamp));
  if (target == ValueTag::Integer && !is_infinite_timestamp(timestamp))
    return Value::integer(timestamp / kMicrosPerSecond);
  return std::nullopt;
}

std::optional<Value> coerce_jsonb(std::string_view bytes, ValueTag target) {
  if (target != ValueTag::Text && target != ValueTag::Json) return std::nullopt;
  try {
    Text text = jsonb_to_text(bytes, nullptr);
    return target == ValueTag::Text ? Value::text(std::move(text)) : Value::json(std::move(text));
  } catch (const SqlError&) {
    return std::nullopt;  // damaged bytes, which nobody writes
  }
}

// How many bits a REAL needs for a whole number, whatever its size.
int significant_bits(int64_t value) noexcept {
  const uint64_t magnitude = value < 0 ? 0 - static_cast<uint64_t>(value) : static_cast<uint64_t>(value);
  return magnitude == 0 ? 0 : std::bit_width(magnitude) - std::countr_zero(magnitude);
}

std::optional<Value> number_from_text_lossless(const Text& text, ValueTag target) {
  if (target == ValueTag::Integer) {
    const auto value = read_integer(text);
    if (!value || fmt::format_int(*value).str() != text.view()) return std::nullopt;
    return Value::integer(*value);
  }
  const auto value = read_float<double>(text);
  if (!value || !std::isfinite(*value)) return std::nullopt;
  return Value::real(*value);
}

[[noreturn]] void refuse_text(const Value& value, DataType target) {
  throw invalid_value(fmt::format("cannot cast '{}' to {}", value.as_text().view(), target.to_string()));
}

[[noreturn]] void refuse_type(const Value& value, DataType target) {
  throw invalid_value(fmt::format("cannot cast {} to {}", value.data_type().to_string(), target.to_string()));
}

Value cast_to_integer(const Value& value) {
  switch (value.tag()) {
    case ValueTag::Integer:
      return value;
    case ValueTag::Real:
      return Value::integer(saturating_integer(value.as_real()));
    case ValueTag::Boolean:
      return Value::integer(value.as_boolean());
    case ValueTag::Text: {
      const std::string_view text = trim_white_space(value.as_text());
      if (const auto integer = read_integer(text)) return Value::integer(*integer);
      if (const auto real = read_float<double>(text)) return Value::integer(saturating_integer(*real));
      refuse_text(value, ValueTag::Integer);
    }
    default:
      refuse_type(value, ValueTag::Integer);
  }
}

Value cast_to_real(const Value& value) {
  switch (value.tag()) {
    case ValueTag::Integer:
      return Value::real(static_cast<double>(value.as_integer()));
    case ValueTag::Real:
      return value;
    case ValueTag::Boolean:
      return Value::real(value.as_boolean());
    case ValueTag::Text:
      if (const auto real = read_float<double>(trim_white_space(value.as_text()))) return Value::real(*real);
      refuse_text(value, ValueTag::Real);
    default:
      refuse_type(value, ValueTag::Real);
  }
}

Value cast_to_boolean(const Value& value) {
  switch (value.tag()) {
    case ValueTag::Integer:
      return Value::boolean(value.as_integer() != 0);
    case ValueTag::Boolean:
      return value;
    case ValueTag::Text: {
      const std::string text = ascii_lower(trim_white_space(value.as_text()));
      if (text == "1" || text == "true" || text == "yes" || text == "on") return Value::boolean(true);
      if (text == "0" || text == "false" || text == "no" || text == "off") return Value::boolean(false);
      refuse_text(value, ValueTag::Boolean);
    }
    default:
      refuse_type(value, ValueTag::Boolean);
  }
}

Value cast_to_blob(const Value& value) {
  if (value.tag() == ValueTag::Blob) return value;
  if (value.tag() == ValueTag::Text) return Value::blob(value.as_text());
  refuse_type(value, ValueTag::Blob);
}

// A BLOB holds the stored form, which the readers test.
Value cast_to_text_search(const Value& value, ValueTag target, const CancelFlag* cancel) {
  if (value.tag() == target) return value;
  if (value.tag() != ValueTag::Blob) refuse_type(value, target);
  const std::string_view bytes = value.as_bytes();
  if (target == ValueTag::TsQuery) {
    TsQuery::decode(bytes);
    return Value::tsquery(bytes);
  }
  for (TsVectorReader reader(bytes); reader.next_lexeme();) poll_cancel(cancel);
  return Value::tsvector(bytes);
}

Value cast_to_vector(const Value& value, DataType target) {
  if (value.tag() == ValueTag::Text) return parse_vector_literal(value.as_text(), target.dimension);
  if (value.data_type() == target) return value;
  const std::string_view why = value.tag() == ValueTag::Vector  ? " (dim mismatch)"
                               : value.tag() == ValueTag::Array ? kHowToPassVector
                                                                : "";
  throw invalid_value(
      fmt::format("cannot cast {} to {}{}", value.data_type().to_string(), target.to_string(), why));
}

// The conversions to JSON whose length the value decides, so that they can be cancelled.
std::optional<Value> cast_to_json(const Value& value, ValueTag target, const CancelFlag* cancel) {
  const bool from_text = value.tag() == ValueTag::Text || value.tag() == ValueTag::Json;
  if (value.tag() == target) return value;
  if (target == ValueTag::Jsonb) {
    if (!from_text) return std::nullopt;
    return made(jsonb_from_text(value.as_text(), cancel), Value::jsonb);
  }
  if (from_text) {
    if (find_json_error(value.as_text(), cancel)) return std::nullopt;
    return Value::json(value.as_text());
  }
  return coerce_to(value, target);
}

// What the types do not tell of a value that a column refuses. A text may be right JSON, and hold what JSONB
// cannot.
std::string why_refused(const Value& value, DataType type) {
  if (value.tag() == ValueTag::Array) return std::string(how_to_pass_list(type));
  std::string why;
  if (type.tag == ValueTag::Jsonb && (value.tag() == ValueTag::Text || value.tag() == ValueTag::Json))
    jsonb_from_text(value.as_text(), nullptr, &why);
  return why.empty() ? why : ": " + why;
}

}  // namespace

std::optional<Value> coerce_to(Value value, DataType target) {
  if (target.tag == ValueTag::Null || value.is_null()) return Value();
  if (value.data_type() == target) return value;
  switch (value.tag()) {
    case ValueTag::Integer:
      return coerce_integer(value.as_integer(), target.tag);
    case ValueTag::Real:
      if (target.tag != ValueTag::Integer) return std::nullopt;
      return Value::integer(saturating_integer(value.as_real()));
    case ValueTag::Text:
      return coerce_text(value.as_text(), target.tag);
    case ValueTag::Boolean:
      if (target.tag != ValueTag::Integer) return std::nullopt;
      return Value::integer(value.as_boolean());
    case ValueTag::Json:
      if (target.tag == ValueTag::Jsonb) return text_to_jsonb(value.as_text());
      if (target.tag != ValueTag::Text) return std::nullopt;
      return Value::text(value.as_text());
    case ValueTag::Jsonb:
      return coerce_jsonb(value.as_bytes(), target.tag);
    case ValueTag::Time:
    case ValueTag::Date:
    case ValueTag::Timestamp:
    case ValueTag::Interval:
      if (target.tag == ValueTag::Text) return Value::text(value_to_text(value));
      if (value.tag() == ValueTag::Date) return coerce_date(value.as_date(), target.tag);
      if (value.tag() == ValueTag::Timestamp) return coerce_timestamp(value.as_timestamp(), target.tag);
      if (value.tag() == ValueTag::Time && target.tag == ValueTag::Integer)
        return Value::integer(value.as_time());
      return std::nullopt;
    default:
      return std::nullopt;
  }
}

std::optional<Value> coerce_lossless(const Value& value, DataType target) {
  if (value.is_null()) return Value();
  if (value.data_type() == target) return value;
  switch (value.tag()) {
    case ValueTag::Integer: {
      const bool fits = target.tag == ValueTag::Boolean
                            ? value.as_integer() == 0 || value.as_integer() == 1
                            : target.tag == ValueTag::Real && significant_bits(value.as_integer()) <= 53;
      return fits ? coerce_to(value, target) : std::nullopt;
    }
    case ValueTag::Real: {
      const double real = value.as_real();
      const bool fits =
          target.tag == ValueTag::Integer && real == std::trunc(real) && real >= -0x1p63 && real < 0x1p63;
      return fits ? coerce_to(value, target) : std::nullopt;
    }
    case ValueTag::Text:
      if (is_number(target.tag)) return number_from_text_lossless(value.as_text(), target.tag);
      return coerce_to(value, target);
    case ValueTag::Date:
      return target.tag == ValueTag::Timestamp ? coerce_to(value, target) : std::nullopt;
    case ValueTag::Timestamp: {
      const bool fits = target.tag == ValueTag::Date && (is_infinite_timestamp(value.as_timestamp()) ||
                                                         value.as_timestamp() % kMicrosPerDay == 0);
      return fits ? coerce_to(value, target) : std::nullopt;
    }
    case ValueTag::Boolean:
    case ValueTag::Json:
    case ValueTag::Jsonb:
      return coerce_to(value, target);
    default:
      return std::nullopt;
  }
}

Value coerce_for_column(Value value, DataType type, std::string_view column, bool strict) {
  std::optional<Value> converted = strict ? coerce_lossless(value, type) : coerce_to(value, type);
  if (converted) return *std::move(converted);
  throw SqlError(
      SqlError::TypeMismatch, type.to_string(),
      fmt::format("{} for column '{}'{}", value.data_type().to_string(), column, why_refused(value, type)));
}

Value parse_vector_literal(std::string_view text, uint16_t dimension) {
  text = trim_white_space(text);
  if (text.size() >= 2 && text.starts_with('[') && text.ends_with(']'))
    text = text.substr(1, text.size() - 2);
  std::vector<float> elements;
  while (!text.empty()) {
    const size_t comma = std::min(text.find(','), text.size());
    const std::string_view piece = trim_white_space(text.substr(0, comma));
    text.remove_prefix(std::min(comma + 1, text.size()));
    if (piece.empty()) continue;
    const auto element = read_float<float>(piece);
    if (!element) throw invalid_value(fmt::format("invalid vector element: '{}'", piece));
    elements.push_back(*element);
  }
  if (elements.size() != dimension)
    throw invalid_value(
        fmt::format("vector literal has {} elements, expected {}", elements.size(), dimension));
  return Value::vector(elements);
}

Value eval_cast(Value value, DataType target, const CancelFlag* cancel) {
  poll_cancel(cancel);
  if (value.is_null()) return Value();
  switch (target.tag) {
    case ValueTag::Null:
      return Value();
    case ValueTag::Integer:
      return cast_to_integer(value);
    case ValueTag::Real:
      return cast_to_real(value);
    case ValueTag::Text:
      if (value.tag() == ValueTag::Text) return value;
      return Value::text(value_to_text(value, cancel));
    case ValueTag::Blob:
      return cast_to_blob(value);
    case ValueTag::Boolean:
      return cast_to_boolean(value);
    case ValueTag::Vector:
      return cast_to_vector(value, target);
    case ValueTag::TsVector:
    case ValueTag::TsQuery:
      return cast_to_text_search(value, target.tag, cancel);
    case ValueTag::Json:
    case ValueTag::Jsonb:
      if (auto converted = cast_to_json(value, target.tag, cancel)) return *std::move(converted);
      refuse_type(value, target);
    default:
      if (auto converted = coerce_to(value, target)) return *std::move(converted);
      refuse_type(value, target);
  }
}

}  // namespace vorlane
