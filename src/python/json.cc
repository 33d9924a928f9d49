#include "python/json.h"

#include "json/read.h"
#include "json/write.h"
#include "python/binding/from_python.h"
#include "python/binding/to_python.h"
#include "python/errors.h"

namespace vorlane {
namespace {

PyRef call_json(const char* function, PyObject* argument) {
  const PyRef module = checked(PyImport_ImportModule("json"));
  return checked(PyObject_CallMethod(module.get(), function, "O", argument));
}

}  // namespace

PyRef json_to_python(const JsonValue& json) {
  if (json.kind() == JsonValue::Null) return none();
  return call_json("loads", to_python(render_json_text(json)).get());
}

JsonValue py_to_json(PyObject* object) {
  if (object == Py_None) return nullptr;
  const PyRef dumped = call_json("dumps", object);
  auto json = read_json(FromPython<std::string_view>::convert(dumped.get()));
  if (!json) throw json_failure(json.failure());
  return *std::move(json);
}

std::string py_to_json_text(PyObject* object) {
  const PyRef dumped = call_json("dumps", object);
  std::string text = FromPython<std::string>::convert(dumped.get());
  if (const auto error = find_json_error(text)) throw json_failure(*error);
  return text;
}

}  // namespace vorlane
