#include "python/binding/from_python.h"

#include <fmt/format.h>

#include <limits>

#include "python/binding/floats.h"

namespace vorlane {

void raise_not_an_instance(PyObject* object, const char* class_name) {
  if (object == Py_None) raise(PyExc_TypeError, fmt::format("'None' is not an instance of '{}'", class_name));
  raise(PyExc_TypeError,
        fmt::format("'{}' object is not an instance of '{}'", name_of(Py_TYPE(object)), class_name));
}

void add_note(const char* note) noexcept {
  PyObject *type, *value, *traceback;
  PyErr_Fetch(&type, &value, &traceback);
  PyErr_NormalizeException(&type, &value, &traceback);
  const PyRef added = adopt(PyObject_CallMethod(value, "add_note", "s", note));
  if (!added) PyErr_Clear();  // exceptions take notes since Python 3.11
  PyErr_Restore(type, value, traceback);
}

void note_refused_value(std::string_view name) {
  add_note(fmt::format("while processing '{}'", name).c_str());
}

// NumPy writes its types in C, and only such a type has the module in its name.
bool is_numpy_bool(PyObject* object) noexcept {
  const std::string_view name = Py_TYPE(object)->tp_name;
  return name == "numpy.bool_" || name == "numpy.bool";
}

std::optional<std::string_view> find_utf8(PyObject* text) noexcept {
  Py_ssize_t size;
  const char* data = PyUnicode_AsUTF8AndSize(text, &size);
  if (data == nullptr) return std::nullopt;
  return std::string_view(data, static_cast<size_t>(size));
}

PyRef find_attribute(PyObject* object, const char* name) {
  if (PyRef attribute = adopt(PyObject_GetAttrString(object, name))) return attribute;
  if (!PyErr_ExceptionMatches(PyExc_AttributeError)) throw PythonError();
  PyErr_Clear();
  return {};
}

void check_tuple(PyObject* object, size_t length) {
  if (!PyTuple_Check(object)) raise_not_an_instance(object, "tuple");
  const auto found = static_cast<size_t>(PyTuple_GET_SIZE(object));
  if (found != length)
    raise(PyExc_ValueError,
          fmt::format("expected tuple of length {}, but got tuple of length {}", length, found));
}

Items::Items(PyObject* sequence) {
  if (PyUnicode_Check(sequence)) raise(PyExc_TypeError, "Can't extract `str` to `Vec`");
  if (!PySequence_Check(sequence)) raise_not_an_instance(sequence, "Sequence");
  items_ = checked(PySequence_Fast(sequence, "the object cannot be iterated"));
}

FilePath FromPython<FilePath>::convert(PyObject* object) {
  const PyRef path = checked(PyOS_FSPath(object));
  if (!PyUnicode_Check(path.get())) raise_not_an_instance(path.get(), "str");
  return {std::string(view_of_bytes(checked(PyUnicode_EncodeFSDefault(path.get())).get()))};
}

bool FromPython<bool>::convert(PyObject* object) {
  if (PyBool_Check(object)) return object == Py_True;
  if (!is_numpy_bool(object)) raise_not_an_instance(object, "bool");
  const int truth = PyObject_IsTrue(object);
  check_status(truth);
  return truth != 0;
}

uint64_t FromPython<uint64_t>::convert(PyObject* object) {
  const PyRef index = checked(PyNumber_Index(object));
  const unsigned long long value = PyLong_AsUnsignedLongLong(index.get());
  if (value == std::numeric_limits<unsigned long long>::max() && PyErr_Occurred()) throw PythonError();
  return value;
}

uint32_t FromPython<uint32_t>::convert(PyObject* object) {
  const PyRef index = checked(PyNumber_Index(object));
  int overflow;
  const long long value = PyLong_AsLongLongAndOverflow(index.get(), &overflow);
  if (overflow != 0 || value < 0 || value > std::numeric_limits<uint32_t>::max())
    raise(PyExc_OverflowError, "out of range integral type conversion attempted");
  return static_cast<uint32_t>(value);
}

int64_t FromPython<int64_t>::convert(PyObject* object) {
  const long long value = PyLong_AsLongLong(object);
  if (value == -1 && PyErr_Occurred()) throw PythonError();
  return value;
}

double FromPython<double>::convert(PyObject* object) {
  // Since 2.4 NumPy takes an array with one number for that number only when it has no dimensions.
  const bool is_array = PySequence_Check(object) && is_numpy_array(object);
  const PyRef number = is_array ? checked(PyObject_CallMethod(object, "squeeze", nullptr)) : share(object);
  const double value = PyFloat_AsDouble(number.get());
  if (value == -1.0 && PyErr_Occurred()) throw PythonError();
  return value;
}

std::string_view FromPython<std::string_view>::convert(PyObject* object) {
  if (!PyUnicode_Check(object)) raise_not_an_instance(object, "str");
  const std::optional<std::string_view> text = find_utf8(object);
  if (!text) throw PythonError();
  return *text;
}

}  // namespace vorlane
