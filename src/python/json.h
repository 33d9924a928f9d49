#pragma once

#include <concepts>
#include <string>

#include "json/value.h"
#include "python/binding/from_python.h"

namespace vorlane {

// What json.loads() makes of the same text, also where that gives up: an integer with more digits than Python
// reads is a Decimal, and no document is too deep.
PyRef json_to_python(const JsonValue& json);

// A template, so that what merely converts to a JsonValue is not taken for one.
PyRef to_python(const std::same_as<JsonValue> auto& json) { return json_to_python(json); }

// Both give what json.dumps() writes, and fail with a ModuleError where that is no JSON, such as NaN.

// The texts of the value are overwritten when it goes.
template <>
struct FromPython<JsonValue> {
  static JsonValue convert(PyObject* object);
};

// In the layout of json.dumps().
std::string py_to_json_text(PyObject* object);

}  // namespace vorlane
