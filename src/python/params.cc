#include "python/params.h"

#include <fmt/format.h>

#include "python/json.h"
#include "python/temporal.h"
#include "python/vector_arrays.h"
#include "sql/value/type_mismatch.h"

namespace vorlane {
namespace {

// Counts how deep lists nest in lists, which may even hold themselves.
class Nesting {
 public:
  Nesting() {
    if (Py_EnterRecursiveCall(" while converting a list parameter") != 0) throw PythonError();
  }
  ~Nesting() { Py_LeaveRecursiveCall(); }
  Nesting(const Nesting&) = delete;
  Nesting& operator=(const Nesting&) = delete;
};

Value integer_from(PyObject* number) {
  int overflow;
  const long long value = PyLong_AsLongLongAndOverflow(number, &overflow);
  if (overflow != 0) raise(PyExc_OverflowError, "integer parameter out of range for a 64-bit INTEGER column");
  return Value::integer(value);
}

Value text_from(PyObject* text) { return Value::text(from_python<std::string_view>(text)); }

Value blob_from(PyObject* bytes) { return Value::blob(view_of_bytes(bytes)); }

Value list_from(PyObject* list) {
  const Nesting nesting;
  std::vector<Value> elements;
  // An element's own code may change the list.
  for (Py_ssize_t i = 0; i < PyList_GET_SIZE(list); ++i)
    elements.push_back(py_to_sql_value(share(PyList_GET_ITEM(list, i)).get()));
  return Value::array(std::move(elements));
}

std::optional<Value> find_vector(PyObject* object) {
  if (!is_numpy_array(object)) return std::nullopt;
  const Buffer buffer(object);
  if (!buffer.holds_float32(1)) return std::nullopt;
  return Value::vector(read_vector(buffer, "vector parameter"));
}

// What Python itself can turn into an int or a float. An object that says it could but fails is none.
std::optional<Value> find_number(PyObject* object) {
  if (PyIndex_Check(object)) {
    if (const PyRef index = adopt(PyNumber_Index(object))) return integer_from(index.get());
    PyErr_Clear();
  }
  const PyNumberMethods* const methods = Py_TYPE(object)->tp_as_number;
  if (methods == nullptr || methods->nb_float == nullptr) return std::nullopt;
  try {
    return Value::real(from_python<double>(object));
  } catch (const PythonError&) {
    PyErr_Clear();
    return std::nullopt;
  }
}

// Everything but the plain types. The order counts, since an object may be several of these at once.
std::optional<Value> find_value(PyObject* object) {
  if (is_numpy_bool(object)) return Value::boolean(FromPython<bool>::convert(object));
  if (auto value = temporal_to_sql(object)) return value;
  if (auto value = find_vector(object)) return value;
  if (auto value = find_number(object)) return value;
  if (PyUnicode_Check(object)) return text_from(object);
  if (PyBytes_Check(object)) return blob_from(object);
  if (PyList_Check(object)) return list_from(object);
  if (PyDict_Check(object)) return Value::json(py_to_json_text(object));
  return std::nullopt;
}

}  // namespace

Value py_to_sql_value(PyObject* object) {
  if (object == Py_None) return Value();
  if (PyLong_CheckExact(object)) return integer_from(object);
  if (PyFloat_CheckExact(object)) return Value::real(PyFloat_AS_DOUBLE(object));
  if (PyBool_Check(object)) return Value::boolean(object == Py_True);
  if (PyBytes_CheckExact(object)) return blob_from(object);
  if (PyUnicode_CheckExact(object)) return text_from(object);
  if (auto value = find_value(object)) return *std::move(value);
  raise(PyExc_ValueError, fmt::format("unsupported SQL parameter type (use None/bool/int/float/str/bytes/"
                                      "datetime/date/time/list/dict){}",
                                      is_numpy_array(object) ? kHowToPassVector : ""));
}

SqlParams FromPython<SqlParams>::convert(PyObject* object) {
  if (PyUnicode_Check(object))
    raise(PyExc_TypeError, "Can't extract `str` to `Vec`: parameters are a list, as in ['x']");
  return SqlParams(object);
}

std::vector<Value> sql_params_from_py(const std::optional<SqlParams>& params) {
  std::vector<Value> values;
  if (!params) return values;
  values.reserve(static_cast<size_t>(params->size()));
  for (Py_ssize_t i = 0; i < params->size(); ++i) values.push_back(py_to_sql_value((*params)[i].get()));
  return values;
}

}  // namespace vorlane
