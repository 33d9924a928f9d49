#pragma once

#include <string>

#include "json/value.h"
#include "python/binding/ref.h"

namespace vorlane {

// JSON crosses to Python as text, by way of its own `json` module.
PyRef json_to_python(const JsonValue& json);

// What json.dumps() makes of an object. Since that also writes NaN, the text may still be no JSON: that is a
// ModuleError.
std::string dump_json(PyObject* object);

}  // namespace vorlane
