#pragma once

#include <concepts>
#include <initializer_list>
#include <optional>
#include <span>
#include <string_view>
#include <tuple>
#include <utility>
#include <vector>

#include "python/binding/instance.h"
#include "python/binding/ref.h"

namespace vorlane {

// C++ values as new Python objects.

inline PyRef none() { return share(Py_None); }

inline PyRef to_python(PyRef object) { return object; }
inline PyRef to_python(std::same_as<bool> auto value) { return share(value ? Py_True : Py_False); }
template <std::signed_integral T>
PyRef to_python(T value) {
  return checked(PyLong_FromLongLong(value));
}
template <std::unsigned_integral T>
  requires(!std::same_as<T, bool>)
PyRef to_python(T value) {
  return checked(PyLong_FromUnsignedLongLong(value));
}
inline PyRef to_python(std::floating_point auto value) { return checked(PyFloat_FromDouble(value)); }
inline PyRef to_python(std::string_view text) {
  return checked(PyUnicode_DecodeUTF8(text.data(), static_cast<Py_ssize_t>(text.size()), nullptr));
}
inline PyRef bytes_to_python(std::string_view bytes) {
  return checked(PyBytes_FromStringAndSize(bytes.data(), static_cast<Py_ssize_t>(bytes.size())));
}

template <PythonClass T>
PyRef to_python(T value) {
  return Instance<T>::make(std::move(value));
}

// These may hold each other, so all are declared before the first is defined.
template <class T>
PyRef to_python(std::optional<T> value);
template <class T>
PyRef to_python(std::span<T> elements);
template <class T, class Allocator>
PyRef to_python(const std::vector<T, Allocator>& elements);
template <class T, class Allocator>
PyRef to_python(std::vector<T, Allocator>&& elements);
template <class... Elements>
PyRef to_python(std::tuple<Elements...> elements);

// A list with one object for each element of a range, made by `convert`.
template <class Range, class Convert>
PyRef make_list(Range&& elements, Convert convert) {
  PyRef list = checked(PyList_New(static_cast<Py_ssize_t>(std::size(elements))));
  Py_ssize_t position = 0;
  for (auto&& element : elements) PyList_SET_ITEM(list.get(), position++, convert(element).release());
  return list;
}

template <class... Values>
PyRef tuple_to_python(Values&&... values) {
  PyRef tuple = checked(PyTuple_New(sizeof...(Values)));
  [[maybe_unused]] Py_ssize_t position = 0;
  (PyTuple_SET_ITEM(tuple.get(), position++, to_python(std::forward<Values>(values)).release()), ...);
  return tuple;
}

template <class T>
PyRef to_python(std::span<T> elements) {
  return make_list(elements, [](const T& element) { return to_python(element); });
}

template <class T, class Allocator>
PyRef to_python(const std::vector<T, Allocator>& elements) {
  return make_list(elements, [](const T& element) { return to_python(element); });
}

template <class T, class Allocator>
PyRef to_python(std::vector<T, Allocator>&& elements) {
  return make_list(elements, [](auto& element) { return to_python(static_cast<T&&>(element)); });
}

template <class... Elements>
PyRef to_python(std::tuple<Elements...> elements) {
  return std::apply(tuple_to_python<Elements...>, std::move(elements));
}

template <class T>
PyRef to_python(std::optional<T> value) {
  return value ? to_python(*std::move(value)) : none();
}

// A dict whose keys stand in this order.
inline PyRef make_dict(std::initializer_list<std::pair<const char*, PyRef>> items) {
  PyRef dict = checked(PyDict_New());
  for (const auto& [key, value] : items) check_status(PyDict_SetItemString(dict.get(), key, value.get()));
  return dict;
}

// What a call gives back, and something whose end may take long. That ends without the interpreter lock, when
// the call has let go of its object.
template <class Owner>
struct ResultThenEnd {
  PyRef result;
  Owner ending;
};

}  // namespace vorlane
