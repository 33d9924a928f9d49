#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "python/binding/instance.h"
#include "python/binding/ref.h"

namespace vorlane {

[[noreturn]] void raise_not_an_instance(PyObject* object, const char* class_name);

// Whether the object is a bool of NumPy, which is none of Python's.
bool is_numpy_bool(PyObject* object) noexcept;

// The text of a str that has one: a lone surrogate has no UTF-8, and the exception for that is then pending.
std::optional<std::string_view> find_utf8(PyObject* text) noexcept;

// The items of any sequence but a str, as they come. It keeps the sequence.
class Items {
 public:
  explicit Items(PyObject* sequence);

  Py_ssize_t size() const noexcept { return PySequence_Fast_GET_SIZE(items_.get()); }
  // A list may change while its items are converted, so each is kept alone, and size() is asked again.
  PyRef operator[](Py_ssize_t position) const noexcept {
    return share(PySequence_Fast_GET_ITEM(items_.get(), position));
  }

 private:
  PyRef items_;  // a list or a tuple
};

// Converts an argument, or throws with the exception that says why not. Views last as long as the argument.
// This general form takes an object of a registered class and copies its value.
template <class T>
struct FromPython {
  static T convert(PyObject* object) {
    PyTypeObject* const type = Instance<T>::type;
    if (!PyObject_TypeCheck(object, type)) raise_not_an_instance(object, _PyType_Name(type));
    return *Hold<const T>(object);
  }
};

template <class T>
struct FromPython<std::optional<T>> {
  static std::optional<T> convert(PyObject* object) {
    if (object == Py_None) return std::nullopt;
    return FromPython<T>::convert(object);
  }
};

template <>
struct FromPython<PyObject*> {
  static PyObject* convert(PyObject* object) noexcept { return object; }
};
template <>
struct FromPython<Items> {
  static Items convert(PyObject* object) { return Items(object); }
};
template <>
struct FromPython<bool> {
  static bool convert(PyObject* object);
};
template <>
struct FromPython<uint32_t> {
  static uint32_t convert(PyObject* object);
};
template <>
struct FromPython<uint64_t> {
  static uint64_t convert(PyObject* object);
};
template <>
struct FromPython<int64_t> {
  static int64_t convert(PyObject* object);
};
template <>
struct FromPython<double> {
  static double convert(PyObject* object);
};
template <>
struct FromPython<float> {
  static float convert(PyObject* object) { return static_cast<float>(FromPython<double>::convert(object)); }
};
template <>
struct FromPython<std::string_view> {
  static std::string_view convert(PyObject* object);
};
template <>
struct FromPython<std::string> {
  static std::string convert(PyObject* object) {
    return std::string(FromPython<std::string_view>::convert(object));
  }
};

// From any sequence but a str. The elements must not be views, since their objects may be gone at the end.
template <class T>
struct FromPython<std::vector<T>> {
  static std::vector<T> convert(PyObject* object) {
    const Items items(object);
    std::vector<T> elements;
    for (Py_ssize_t i = 0; i < items.size(); ++i) elements.push_back(FromPython<T>::convert(items[i].get()));
    return elements;
  }
};

}  // namespace vorlane
