#include "cli/dump/dump_literal.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <cmath>

#include "base/float_digits.h"
#include "cli/layout/shown_value.h"
#include "sql/datetime/interval_literal.h"
#include "sql/datetime/literals.h"
#include "sql/datetime/text.h"
#include "sql/parser/quote_sql.h"
#include "sql/value/value_text.h"

namespace vorlane {
namespace {

// The digits of a float as a text of SQL holds them. Even a NaN keeps its sign.
template <class Float>
std::string float_text(Float value) {
  if (std::isfinite(value)) return FloatDigits(value).plain_text();
  return fmt::format("{}{}", std::signbit(value) ? "-" : "", std::isnan(value) ? "NaN" : "inf");
}

std::string real_literal(double value) {
  if (!std::isfinite(value)) return fmt::format("CAST('{}' AS REAL)", float_text(value));
  return value == 0 && std::signbit(value) ? "-0.0" : float_text(value);  // -0 would be an integer
}

std::string vector_literal(std::span<const float> elements) {
  std::vector<std::string> texts;
  for (const float element : elements) texts.push_back(float_text(element));
  return fmt::format("'[{}]'::VECTOR({})", fmt::join(texts, ","), elements.size());
}

// Literals reach only some thousand years; what lies beyond is counted from 1970.

std::string date_literal(int32_t days) {
  const std::string text = format_date(days);
  if (try_parse_date_literal(text) == days) return fmt::format("DATE '{}'", text);
  return fmt::format("DATE '1970-01-01' {} {}", days < 0 ? '-' : '+', std::abs(days));
}

std::string timestamp_literal(int64_t micros) {
  const std::string text = format_timestamp(micros);
  if (try_parse_timestamp_literal(text) == micros) return fmt::format("TIMESTAMP '{}'", text);
  const Interval since = {0, static_cast<int32_t>(micros / kMicrosPerDay), micros % kMicrosPerDay};
  return fmt::format("TIMESTAMP '1970-01-01 00:00:00' + INTERVAL '{}'", format_interval(since));
}

// The least number of microseconds has no positive counterpart, which the form of a clock needs.
std::string interval_literal(const Interval& interval) {
  const std::string text = format_interval(interval);
  if (try_parse_interval_literal(text) == interval) return fmt::format("INTERVAL '{}'", text);
  return fmt::format("INTERVAL '{} mons {} days {} microseconds'", interval.months, interval.days,
                     interval.micros);
}

// A cast from text refuses U+0000, but TO_JSONB and its kin let it in.
std::string jsonb_literal(const Value& value) {
  const std::string text = value_to_display_text(value, "");
  const std::string literal = quote_sql(text, '\'');
  if (text.find("\\u0000") != std::string::npos) return fmt::format("TO_JSONB({}::json)", literal);
  return literal + "::jsonb";
}

std::string array_literal(std::span<const Value> elements) {
  std::vector<std::string> literals;
  for (const Value& element : elements) literals.push_back(dump_literal(element));
  return fmt::format("ARRAY[{}]", fmt::join(literals, ", "));
}

}  // namespace

std::string dump_literal(const Value& value) {
  switch (value.tag()) {
    case ValueTag::Real:
      return real_literal(value.as_real());
    case ValueTag::Text:
      return quote_sql(value.as_text(), '\'');
    case ValueTag::Time:
      return fmt::format("TIME '{}'", format_time_of_day(value.as_time()));
    case ValueTag::Date:
      return date_literal(value.as_date());
    case ValueTag::Timestamp:
      return timestamp_literal(value.as_timestamp());
    case ValueTag::Interval:
      return interval_literal(value.as_interval());
    case ValueTag::Json:
      return quote_sql(value.as_text(), '\'') + "::json";
    case ValueTag::Jsonb:
      return jsonb_literal(value);
    case ValueTag::TsVector:
      return value_to_display(Value::blob(value.as_bytes())) + "::tsvector";
    case ValueTag::TsQuery:
      return value_to_display(Value::blob(value.as_bytes())) + "::tsquery";
    case ValueTag::Array:
      return array_literal(value.as_array());
    case ValueTag::Vector:
      return vector_literal(value.as_vector());
    case ValueTag::Null:
    case ValueTag::Integer:
    case ValueTag::Boolean:
    case ValueTag::Blob:
      break;
  }
  return value_to_display(value);
}

}  // namespace vorlane
