#pragma once

#include <array>
#include <string>
#include <tuple>
#include <type_traits>
#include <utility>

#include "python/binding/from_python.h"
#include "python/binding/lock.h"
#include "python/binding/signature.h"
#include "python/binding/to_python.h"
#include "python/errors.h"

namespace vorlane {

// Turns C++ functions into those that Python calls. They take their arguments as C++ types, which
// FromPython<T> makes in the order of the signature, and return what to_python() takes.

// What a method returns to give back the object that it was called on.
struct Itself {};

// Runs what Python has called. An exception must not reach its frames, so it becomes one of Python's.
template <class Result, class Work>
Result guarded(Result failure, Work work) {
  try {
    return work();
  } catch (const std::exception&) {
    set_python_error();
    return failure;
  }
}

// Makes a result of `work()`, also when that returns nothing.
template <class Work>
PyRef run_to_python(PyObject* self, Work work) {
  using Result = decltype(work());
  if constexpr (std::is_void_v<Result>) {
    work();
    return none();
  } else if constexpr (std::is_same_v<Result, Itself>) {
    work();
    return share(self);
  } else if constexpr (requires(Result result) { result.ending; }) {
    Result result = work();
    without_lock([&] { [[maybe_unused]] const auto ended = std::move(result.ending); });
    return std::move(result.result);
  } else {
    return to_python(work());
  }
}

template <class T>
T convert_argument(const Signature& signature, PyObject* const* arguments, size_t position) {
  try {
    return FromPython<T>::convert(arguments[position]);
  } catch (const PythonError&) {
    signature.note_parameter(position);
    throw;
  }
}

// The arguments of one call in both forms.
template <class... Parameters>
class Arguments {
 public:
  static constexpr size_t kCount = sizeof...(Parameters);

  Arguments(const Signature& signature, PyObject* const* given, Py_ssize_t positional, PyObject* keywords)
      : signature_(signature) {
    signature.bind(given, static_cast<size_t>(positional), keywords, objects_.data());
  }

  template <class Function, class... First>
  auto apply(Function function, First&... first) const {
    return apply_each(std::index_sequence_for<Parameters...>(), function, first...);
  }

 private:
  template <size_t... positions, class Function, class... First>
  auto apply_each(std::index_sequence<positions...>, Function function, First&... first) const {
    // Braces keep the order of the conversions.
    std::tuple<Parameters...> converted{
        convert_argument<Parameters>(signature_, objects_.data(), positions)...};
    return std::apply([&](auto&... values) { return function(first..., std::move(values)...); }, converted);
  }

  const Signature& signature_;
  std::array<PyObject*, kCount + 1> objects_;
};

// A function that stands alone: one of the module, or a static method.
template <auto function>
struct FunctionCall;

template <class Result, class... Parameters, Result (*function)(Parameters...)>
struct FunctionCall<function> {
  static constexpr size_t kParameters = sizeof...(Parameters);
  static inline Signature signature;

  static PyObject* call(PyObject*, PyObject* const* given, Py_ssize_t positional, PyObject* keywords) {
    return guarded<PyObject*>(nullptr, [&] {
      const Arguments<Parameters...> arguments(signature, given, positional, keywords);
      return run_to_python(nullptr, [&] { return arguments.apply(function); }).release();
    });
  }
};

// A method. Its first parameter is the value of its object: `const T&` shares it with other calls, `T&` has
// it alone.
template <auto function>
struct MethodCall;

template <class Result, class Self, class... Parameters, Result (*function)(Self&, Parameters...)>
struct MethodCall<function> {
  static constexpr size_t kParameters = sizeof...(Parameters);
  static inline Signature signature;

  static PyObject* call(PyObject* self, PyObject* const* given, Py_ssize_t positional, PyObject* keywords) {
    return guarded<PyObject*>(nullptr, [&] {
      const Arguments<Parameters...> arguments(signature, given, positional, keywords);
      return run_to_python(self,
                           [&] {
                             const Hold<Self> hold(self);
                             return arguments.apply(function, *hold);
                           })
          .release();
    });
  }

  // The same without arguments, as properties and `repr` are called.
  static PyObject* get(PyObject* self, void* = nullptr) {
    return guarded<PyObject*>(
        nullptr, [&] { return run_to_python(self, [&] { return function(*Hold<Self>(self)); }).release(); });
  }
  static PyObject* repr(PyObject* self) { return get(self); }
  static Py_ssize_t length(PyObject* self) {
    return guarded<Py_ssize_t>(-1, [&] { return static_cast<Py_ssize_t>(function(*Hold<Self>(self))); });
  }
};

// A constructor: the function returns the value of the new object.
template <auto function>
struct ConstructorCall;

template <class T, class... Parameters, T (*function)(Parameters...)>
struct ConstructorCall<function> {
  static constexpr size_t kParameters = sizeof...(Parameters);
  static inline Signature signature;

  static PyObject* call(PyTypeObject*, PyObject* positional, PyObject* keywords) {
    return guarded<PyObject*>(nullptr, [&] {
      const GivenArguments given(positional, keywords);
      const Arguments<Parameters...> arguments(signature, given.values.data(), PyTuple_GET_SIZE(positional),
                                               given.names.get());
      return Instance<T>::make(arguments.apply(function)).release();
    });
  }
};

}  // namespace vorlane
