#include "sql/value/value_text.h"

#include <fmt/format.h>

#include <cmath>
#include <span>

#include "base/cancel.h"
#include "base/float_digits.h"
#include "sql/datetime/text.h"
#include "sql/fts/tsquery.h"
#include "sql/fts/tsvector.h"
#include "sql/json/jsonb.h"
#include "sql/value/check_stack.h"
#include "sql/value/real_text.h"
#include "sql/value/sql_error.h"

namespace vorlane {
namespace {

std::string hex_digits(std::string_view bytes) {
  constexpr const char* kDigits = "0123456789ABCDEF";
  std::string text;
  for (const char byte : bytes) {
    text += kDigits[static_cast<unsigned char>(byte) >> 4];
    text += kDigits[static_cast<unsigned char>(byte) & 15];
  }
  return text;
}

std::string element_text(float value) {
  return std::isfinite(value) ? FloatDigits(value).plain_text() : format_real(value);
}

std::string vector_text(std::span<const float> elements) {
  std::string text = "[";
  for (const float element : elements) {
    if (text.size() > 1) text += ',';
    text += element_text(element);
  }
  return text += ']';
}

std::string quoted_element(std::string_view text) {
  std::string quoted = "\"";
  for (const char c : text) {
    if (c == '"' || c == '\\') quoted += '\\';
    quoted += c;
  }
  return quoted += '"';
}

// An element of an array in its text form: what cannot be damaged looks as it does on display.
std::string element_to_text(const Value& element, const CancelFlag* cancel) {
  switch (element.tag()) {
    case ValueTag::Text:
      return quoted_element(element.as_text());
    case ValueTag::Jsonb:
    case ValueTag::TsVector:
    case ValueTag::TsQuery:
    case ValueTag::Array:
      return value_to_text(element, cancel);
    default:
      return value_to_display(element);
  }
}

std::string element_to_display(const Value& element) {
  return element.tag() == ValueTag::Text ? quoted_element(element.as_text()) : value_to_display(element);
}

template <class WriteElement>
std::string array_text(std::span<const Value> elements, WriteElement write) {
  check_stack();
  std::string text = "{";
  for (size_t i = 0; i < elements.size(); ++i) {
    if (i > 0) text += ',';
    text += write(elements[i]);
  }
  return text += '}';
}

// The kinds that look the same in both forms.
std::string common_text(const Value& value) {
  switch (value.tag()) {
    case ValueTag::Integer:
      return fmt::format_int(value.as_integer()).str();
    case ValueTag::Real:
      return format_real(value.as_real());
    case ValueTag::Boolean:
      return value.as_boolean() ? "TRUE" : "FALSE";
    case ValueTag::Time:
      return format_time_of_day(value.as_time());
    case ValueTag::Date:
      return format_date(value.as_date());
    case ValueTag::Timestamp:
      return format_timestamp(value.as_timestamp());
    case ValueTag::Interval:
      return format_interval(value.as_interval());
    case ValueTag::Vector:
      return vector_text(value.as_vector());
    default:
      return value.as_text().str();
  }
}

}  // namespace

std::string value_to_text(const Value& value, const CancelFlag* cancel) {
  switch (value.tag()) {
    case ValueTag::Null:
      return "";
    case ValueTag::Blob:
      return hex_digits(value.as_bytes());
    case ValueTag::Jsonb:
      return jsonb_to_text(value.as_bytes(), cancel);
    case ValueTag::TsVector:
      return tsvector_to_text(value.as_bytes(), cancel);
    case ValueTag::TsQuery:
      return TsQuery::decode(value.as_bytes()).to_text();
    case ValueTag::Array:
      return array_text(value.as_array(), [&](const Value& element) {
        poll_cancel(cancel);
        return element_to_text(element, cancel);
      });
    default:
      return common_text(value);
  }
}

std::string value_to_display(const Value& value) {
  switch (value.tag()) {
    case ValueTag::Null:
      return "NULL";
    case ValueTag::Blob:
      return "X'" + hex_digits(value.as_bytes()) + "'";
    case ValueTag::Jsonb:
      try {
        return jsonb_to_text(value.as_bytes(), nullptr);
      } catch (const SqlError&) {
        return "<invalid jsonb>";
      }
    case ValueTag::TsVector:
      return tsvector_display_text(value.as_bytes());
    case ValueTag::TsQuery:
      return tsquery_display_text(value.as_bytes());
    case ValueTag::Array:
      return array_text(value.as_array(), element_to_display);
    default:
      return common_text(value);
  }
}

}  // namespace vorlane
