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

std::string dump_json(PyObject* object) {
  const PyRef dumped = call_json("dumps", object);
  std::string text(FromPython<std::string_view>::convert(dumped.get()));
  if (const auto error = find_json_error(text)) throw json_failure(*error);
  return text;
}

}  // namespace vorlane
