#pragma once

#include <functional>
#include <string>

#include "sql/json/convert.h"
#include "sql/value/sql_error.h"
#include "sql/value/value_text.h"

namespace vorlane {

// The values of a table of cases.
inline Value json(const char* text) { return parse_json_literal(text); }
inline Value jsonb(const char* text) { return parse_jsonb_literal(text); }
inline Value text(const char* text) { return Value::text(text); }
inline Value number(int64_t value) { return Value::integer(value); }

// The type and the text of a result, or the message of its error.
inline std::string outcome(const std::function<Value()>& evaluate) {
  try {
    const Value value = evaluate();
    return value.is_null() ? "NULL" : std::string(tag_name(value.tag())) + " " + value_to_display(value);
  } catch (const SqlError& error) {
    return error.what();
  }
}

}  // namespace vorlane
