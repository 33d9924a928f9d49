#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "python/binding/dict.h"

namespace vorlane {

// How the dicts and objects are read that programs hand to agents.

// Anything else is the ValueError "WHAT must be a dict".
inline Dict expect_dict(PyObject* object, const char* what) {
  if (!PyDict_Check(object)) raise(PyExc_ValueError, std::string(what) + " must be a dict");
  return Dict(object);
}

// Nothing when there is no such key. None is a value like any other, and most types refuse it.
template <class T>
std::optional<T> if_present(const Dict& dict, std::string_view key) {
  const PyRef value = dict.find(key);
  if (!value) return std::nullopt;
  return from_python<T>(value.get());
}

// The result of `work`, or an empty one where it raises an `Exception`. Ctrl-C is none.
template <class Work>
auto unless_raised(Work work) -> decltype(work()) {
  try {
    return work();
  } catch (const PythonError&) {
    if (!PyErr_ExceptionMatches(PyExc_Exception)) throw;
    PyErr_Clear();
    return {};
  }
}

// Null when the attribute is missing, cannot be read or is None.
inline PyRef optional_attribute(PyObject* object, const char* name) {
  PyRef value = unless_raised([&] { return checked(PyObject_GetAttrString(object, name)); });
  return value.get() == Py_None ? PyRef() : std::move(value);
}

template <class T>
T required_attribute(PyObject* object, const char* name) {
  return from_python<T>(checked(PyObject_GetAttrString(object, name)).get());
}

}  // namespace vorlane
