#include "python/json.h"

#include <fmt/format.h>

#include <cmath>
#include <optional>

#include "json/read.h"
#include "python/binding/call_python.h"
#include "python/errors.h"

namespace vorlane {
namespace {

PyRef call(const char* module_name, const char* function, PyObject* argument) {
  const PyRef module = checked(PyImport_ImportModule(module_name));
  return call_method(module.get(), function, share(argument));
}

PyRef number_to_python(const JsonValue& number) {
  if (const auto integer = number.integer<int64_t>()) return to_python(*integer);
  const std::string_view digits = number.number().view();
  const PyRef text = to_python(digits);
  if (digits.find_first_of(".eE") != std::string_view::npos) return checked(PyFloat_FromString(text.get()));
  if (PyRef integer = adopt(PyLong_FromUnicodeObject(text.get(), 10))) return integer;
  if (!PyErr_ExceptionMatches(PyExc_ValueError)) throw PythonError();
  PyErr_Clear();
  return call("decimal", "Decimal", text.get());
}

PyRef object_to_python(const JsonObject& object) {
  PyRef dict = checked(PyDict_New());
  for (const auto& [key, value] : object)
    check_status(PyDict_SetItem(dict.get(), to_python(key.view()).get(), json_to_python(value).get()));
  return dict;
}

// Plain data becomes a JsonValue at once: that is ten times as fast, and leaves no text of it in Python's
// memory. These functions give nothing for whatever json.dumps() has to decide. They run no code of Python,
// so nothing changes meanwhile.

constexpr int kMaxPlainDepth = 64;  // what is deeper may hold itself

std::optional<JsonValue> find_plain(PyObject* object, int depth);

std::optional<Text> find_plain_text(PyObject* object) {
  if (!PyUnicode_CheckExact(object)) return std::nullopt;
  if (const auto utf8 = find_utf8(object)) return Text::secret(*utf8);
  PyErr_Clear();
  return std::nullopt;
}

std::optional<JsonValue> find_plain_integer(PyObject* number) {
  int overflow;
  const long long value = PyLong_AsLongLongAndOverflow(number, &overflow);
  if (overflow != 0) return std::nullopt;
  return JsonValue(value);
}

// With the digits of repr().
std::optional<JsonValue> find_plain_float(double value) {
  if (!std::isfinite(value)) return std::nullopt;
  std::string digits = fmt::format("{}", value);
  if (digits.find_first_of(".e") == std::string::npos) digits += ".0";
  return JsonValue::number(digits);
}

std::optional<JsonValue> find_plain_list(PyObject* list, int depth) {
  JsonArray elements;
  elements.reserve(static_cast<size_t>(PyList_GET_SIZE(list)));
  for (Py_ssize_t i = 0; i < PyList_GET_SIZE(list); ++i) {
    std::optional<JsonValue> element = find_plain(PyList_GET_ITEM(list, i), depth + 1);
    if (!element) return std::nullopt;
    elements.push_back(*std::move(element));
  }
  return JsonValue(std::move(elements));
}

std::optional<JsonValue> find_plain_dict(PyObject* dict, int depth) {
  std::vector<JsonMember> members;
  members.reserve(static_cast<size_t>(PyDict_GET_SIZE(dict)));
  PyObject *key, *value;
  for (Py_ssize_t position = 0; PyDict_Next(dict, &position, &key, &value);) {
    std::optional<Text> name = find_plain_text(key);
    if (!name) return std::nullopt;
    std::optional<JsonValue> member = find_plain(value, depth + 1);
    if (!member) return std::nullopt;
    members.push_back({*std::move(name), *std::move(member)});
  }
  return JsonValue(JsonObject(std::move(members)));
}

std::optional<JsonValue> find_plain(PyObject* object, int depth) {
  if (object == Py_None) return JsonValue();
  if (PyBool_Check(object)) return JsonValue(object == Py_True);
  if (PyLong_CheckExact(object)) return find_plain_integer(object);
  if (PyFloat_CheckExact(object)) return find_plain_float(PyFloat_AS_DOUBLE(object));
  if (std::optional<Text> text = find_plain_text(object)) return JsonValue(*std::move(text));
  if (depth == kMaxPlainDepth) return std::nullopt;
  if (PyList_CheckExact(object)) return find_plain_list(object, depth);
  if (PyDict_CheckExact(object)) return find_plain_dict(object, depth);
  return std::nullopt;
}

}  // namespace

PyRef json_to_python(const JsonValue& json) {
  switch (json.kind()) {
    case JsonValue::Null:
      return none();
    case JsonValue::Bool:
      return to_python(json.boolean());
    case JsonValue::Number:
      return number_to_python(json);
    case JsonValue::String:
      return to_python(json.string().view());
    case JsonValue::Array:
      return make_list(json.array(), json_to_python);
    case JsonValue::Object:
      return object_to_python(json.object());
  }
  throw InternalError("a JSON value has no kind");
}

JsonValue FromPython<JsonValue>::convert(PyObject* object) {
  if (std::optional<JsonValue> plain = find_plain(object, 0)) return *std::move(plain);
  const PyRef dumped = call("json", "dumps", object);
  auto json = read_secret_json(from_python<std::string_view>(dumped.get()));
  if (!json) throw json_failure(json.failure());
  return *std::move(json);
}

std::string py_to_json_text(PyObject* object) {
  const PyRef dumped = call("json", "dumps", object);
  std::string text = from_python<std::string>(dumped.get());
  if (const auto error = find_json_error(text)) throw json_failure(*error);
  return text;
}

}  // namespace vorlane
