#pragma once

#include <array>
#include <string>
#include <tuple>
#include <type_traits>
#include <utility>

#include "python/binding/from_python.h"
#include "python/binding/guarded.h"
#include "python/binding/lock.h"
#include "python/binding/signature.h"
#include "python/binding/to_python.h"

namespace vorlane {

// Turns C++ functions into those that Python calls. They take their arguments as C++ types, which
// FromPython<T> makes in the order of the signature, and return what to_python() takes.

// What a method returns to give back the object that it was called on.
struct Itself {};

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
    return from_python<T>(arguments[position]);
  } catch (const PythonError&) {
    note_refused_value(signature.name_of(position));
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
struct BoundFunction;

template <class Result, class... Parameters, Result (*function)(Parameters...)>
struct BoundFunction<function> {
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
struct BoundMethod;

template <class Result, class Self, class... Parameters, Result (*function)(Self&, Parameters...)>
struct BoundMethod<function> {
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

// Writes a property. The value is converted first, since that may run code which looks at the object.
template <auto function>
struct SetterCall;

template <class Self, class Assigned, void (*function)(Self&, Assigned)>
struct SetterCall<function> {
  static int set(PyObject* self, PyObject* value, void*) {
    return guarded(-1, [&] {
      if (value == nullptr) raise(PyExc_AttributeError, "can't delete attribute");
      static const Signature signature("set(value)");
      Assigned converted = convert_argument<Assigned>(signature, &value, 0);
      function(*Hold<Self>(self), std::move(converted));
      return 0;
    });
  }
};

// The functions behind a property that is just a member. `Owner` has it, or inherits it.
template <auto member>
struct Field;

template <class Class, class Type, Type Class::* member>
struct Field<member> {
  using Declarer = Class;

  template <class Owner>
  static PyRef read(const Owner& owner) {
    return to_python(owner.*member);
  }
  template <class Owner>
  static void write(Owner& owner, Type value) {
    owner.*member = std::move(value);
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
