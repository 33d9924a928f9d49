#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>
#include <vector>

#include "base/text.h"
#include "python/binding/instance.h"
#include "python/binding/ref.h"

namespace vorlane {

[[noreturn]] void raise_not_an_instance(PyObject* object, const char* class_name);

// Adds to the pending exception what Python shows below its message.
void add_note(const char* note) noexcept;

// Adds to the pending exception, which says why a value was refused, the name of that value.
void note_refused_value(std::string_view name);

// Whether the object is a bool of NumPy, which is none of Python's.
bool is_numpy_bool(PyObject* object) noexcept;

// The text of a str that has one: a lone surrogate has no UTF-8, and the exception for that is then pending.
std::optional<std::string_view> find_utf8(PyObject* text) noexcept;

// What a `bytes` object holds.
inline std::string_view view_of_bytes(PyObject* bytes) noexcept {
  return {PyBytes_AS_STRING(bytes), static_cast<size_t>(PyBytes_GET_SIZE(bytes))};
}

// Null when the object has no such attribute. Any other failure of the look-up is thrown.
PyRef find_attribute(PyObject* object, const char* name);

// Converts an argument, or throws with the exception that says why not. Views last as long as the argument.
// More types stand in dict.h and floats.h.
template <class T>
struct FromPython;

template <class T>
T from_python(PyObject* object) {
  return FromPython<T>::convert(object);
}

// The items of any sequence but a str, as they come. It keeps the sequence.
class Items {
 public:
  explicit Items(PyObject* sequence);

  Py_ssize_t size() const noexcept { return PySequence_Fast_GET_SIZE(items_.get()); }
  // A list may change while its items are converted, so each is kept alone, and size() is asked again.
  PyRef operator[](Py_ssize_t position) const noexcept {
    return share(PySequence_Fast_GET_ITEM(items_.get(), position));
  }

  // The elements must not be views, since their objects may be gone at the end.
  template <class T>
  std::vector<T> convert() const {
    std::vector<T> elements;
    elements.reserve(static_cast<size_t>(size()));
    for (Py_ssize_t i = 0; i < size(); ++i) elements.push_back(from_python<T>((*this)[i].get()));
    return elements;
  }

 private:
  PyRef items_;  // a list or a tuple
};

// An object of one of the module's classes, whose value is used where it lies.
//
//   tools.hold_alone()->clear();
template <PythonClass T>
class Reference {
 public:
  explicit Reference(PyObject* object) : object_(share(object)) {
    if (!Instance<T>::is(object)) raise_not_an_instance(object, name_of(Instance<T>::type));
  }

  Hold<const T> hold() const { return Hold<const T>(object_.get()); }
  Hold<T> hold_alone() const { return Hold<T>(object_.get()); }

 private:
  PyRef object_;
};

// A str or an os.PathLike, as the bytes that the file system takes.
struct FilePath {
  std::string bytes;
};

template <PythonClass T>
struct FromPython<T> {
  static T convert(PyObject* object) { return *Reference<T>(object).hold(); }
};
template <class T>
struct FromPython<Reference<T>> {
  static Reference<T> convert(PyObject* object) { return Reference<T>(object); }
};

template <class T>
struct FromPython<std::optional<T>> {
  static std::optional<T> convert(PyObject* object) {
    if (object == Py_None) return std::nullopt;
    return from_python<T>(object);
  }
};

template <>
struct FromPython<PyObject*> {
  static PyObject* convert(PyObject* object) noexcept { return object; }
};
template <>
struct FromPython<FilePath> {
  static FilePath convert(PyObject* object);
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

// It may be private, so it is overwritten when it goes.
template <>
struct FromPython<Text> {
  static Text convert(PyObject* object) {
    return Text::secret(FromPython<std::string_view>::convert(object));
  }
};

template <class T>
struct FromPython<std::vector<T>> {
  static std::vector<T> convert(PyObject* object) { return Items(object).convert<T>(); }
};

void check_tuple(PyObject* object, size_t length);

// From a tuple of just that length. Braces keep the order of the conversions.
template <class... Elements>
struct FromPython<std::tuple<Elements...>> {
  static std::tuple<Elements...> convert(PyObject* object) {
    check_tuple(object, sizeof...(Elements));
    return [&]<size_t... positions>(std::index_sequence<positions...>) {
      return std::tuple<Elements...>{from_python<Elements>(PyTuple_GET_ITEM(object, positions))...};
    }(std::index_sequence_for<Elements...>());
  }
};

}  // namespace vorlane
