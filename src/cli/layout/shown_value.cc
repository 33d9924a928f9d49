#include "cli/layout/shown_value.h"

#include <cmath>

#include "base/float_digits.h"
#include "json/number.h"
#include "sql/json/convert.h"
#include "sql/value/sql_error.h"
#include "sql/value/value_text.h"

namespace vorlane {
namespace {

std::string real_text(double value) {
  if (std::isnan(value)) return "NaN";
  if (std::isinf(value)) return value > 0 ? "inf" : "-inf";
  return FloatDigits(value).plain_text();
}

std::string jsonb_text(const Value& value) {
  try {
    return value_to_text(value);
  } catch (const SqlError&) {
    return "";
  }
}

JsonValue embedded_document(const Value& value) {
  try {
    return parse_json_operand(value);
  } catch (const SqlError&) {
    return value.tag() == ValueTag::Json ? JsonValue(value.as_text()) : JsonValue();
  }
}

}  // namespace

std::string value_to_display_text(const Value& value, std::string_view null_text) {
  switch (value.tag()) {
    case ValueTag::Null:
      return std::string(null_text);
    case ValueTag::Real:
      return real_text(value.as_real());
    case ValueTag::Boolean:
      return value.as_boolean() ? "true" : "false";
    case ValueTag::Jsonb:
      return jsonb_text(value);
    default:
      return value_to_display(value);
  }
}

JsonValue sql_value_to_json(const Value& value) {
  switch (value.tag()) {
    case ValueTag::Real:
      return json_number_from_f64(value.as_real()).value_or(nullptr);
    case ValueTag::Blob:
      return JsonObject{{"$blob", value_to_text(value)}};
    case ValueTag::Json:
    case ValueTag::Jsonb:
      return embedded_document(value);
    case ValueTag::Array: {
      JsonArray elements;
      for (const Value& element : value.as_array()) elements.push_back(sql_value_to_json(element));
      return elements;
    }
    default:
      return value_to_json(value);
  }
}

}  // namespace vorlane
