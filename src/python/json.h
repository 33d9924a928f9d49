#pragma once

#include <string>

#include "json/value.h"
#include "python/binding/ref.h"

namespace vorlane {

// JSON crosses to Python as text, by way of its own `json` module.
PyRef json_to_python(const JsonValue& json);

// Both fail with a ModuleError where json.dumps() writes what is no JSON, such as NaN.
JsonValue py_to_json(PyObject* object);
std::string py_to_json_text(PyObject* object);  // as json.dumps() lays it out

}  // namespace vorlane
