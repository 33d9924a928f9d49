#pragma once

#include <new>
#include <utility>

#include "python/binding/ref.h"

namespace vorlane {

// Says that the values of a type are the objects of a class of the module, so that functions take and return
// them. It stands beside the declaration of the function that describes the class:
//
//   template <>
//   inline constexpr bool kIsPythonClass<AtomHit> = true;
template <class T>
inline constexpr bool kIsPythonClass = false;

template <class T>
concept PythonClass = kIsPythonClass<T>;

// An object of such a class: the C++ value behind it, and who is using that. All is guarded by the
// interpreter lock.
template <class T>
struct Instance {
  PyObject_HEAD;
  int holds;  // how many share the value; -1: one has it alone
  T value;

  static Instance& of(PyObject* object) noexcept { return *reinterpret_cast<Instance*>(object); }

  // The Python class. It is made once and never ends.
  static inline PyTypeObject* type = nullptr;

  static bool is(PyObject* object) noexcept { return PyObject_TypeCheck(object, type); }

  static PyRef make(T value) {
    PyRef object = checked(type->tp_alloc(type, 0));
    of(object.get()).holds = 0;
    new (&of(object.get()).value) T(std::move(value));
    return object;
  }

  static void destroy(PyObject* object) noexcept {
    PyTypeObject* const its_type = Py_TYPE(object);
    of(object).value.~T();
    its_type->tp_free(object);
    Py_DECREF(its_type);
  }
};

// Uses the value of an object for the length of a call: a const value together with others, any other alone.
// Without it, one thread could change what another one works with while the interpreter is unlocked.
template <class T>
class Hold;

template <class T>
class Hold<const T> {
 public:
  explicit Hold(PyObject* object) : instance_(Instance<T>::of(object)) {
    if (instance_.holds < 0) raise(PyExc_RuntimeError, "Already mutably borrowed");
    ++instance_.holds;
  }
  ~Hold() { --instance_.holds; }
  Hold(const Hold&) = delete;
  Hold& operator=(const Hold&) = delete;

  const T& operator*() const noexcept { return instance_.value; }
  const T* operator->() const noexcept { return &instance_.value; }

 private:
  Instance<T>& instance_;
};

template <class T>
class Hold {
 public:
  explicit Hold(PyObject* object) : instance_(Instance<T>::of(object)) {
    if (instance_.holds != 0) raise(PyExc_RuntimeError, "Already borrowed");
    instance_.holds = -1;
  }
  ~Hold() { instance_.holds = 0; }
  Hold(const Hold&) = delete;
  Hold& operator=(const Hold&) = delete;

  T& operator*() const noexcept { return instance_.value; }
  T* operator->() const noexcept { return &instance_.value; }

 private:
  Instance<T>& instance_;
};

}  // namespace vorlane
