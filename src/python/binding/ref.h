#pragma once

#define PY_SSIZE_T_CLEAN
#include <Python.h>

#include <cstring>
#include <exception>
#include <string>
#include <utility>

namespace vorlane {

// Says that a Python exception is pending, on its way through C++ frames to the next one of Python.
class PythonError : public std::exception {};

// A counted reference to a Python object, or null. It lives and dies under the interpreter lock.
class PyRef {
 public:
  PyRef() = default;
  PyRef(PyRef&& other) noexcept : object_(other.release()) {}
  PyRef& operator=(PyRef&& other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }
  ~PyRef() { Py_XDECREF(object_); }

  PyObject* get() const noexcept { return object_; }
  PyObject* release() noexcept { return std::exchange(object_, nullptr); }
  explicit operator bool() const noexcept { return object_ != nullptr; }

 private:
  friend PyRef adopt(PyObject* object) noexcept;
  explicit PyRef(PyObject* object) noexcept : object_(object) {}

  PyObject* object_ = nullptr;
};

// Takes over a new reference, which may be null.
inline PyRef adopt(PyObject* object) noexcept { return PyRef(object); }

// Adds a reference to somebody else's object.
inline PyRef share(PyObject* object) noexcept {
  Py_INCREF(object);
  return adopt(object);
}

// The two ways in which calls into Python say that they failed: no new reference, and -1.
inline PyRef checked(PyObject* new_reference) {
  if (new_reference == nullptr) throw PythonError();
  return adopt(new_reference);
}
inline void check_status(int status) {
  if (status < 0) throw PythonError();
}

// Of a class, without its module.
inline const char* name_of(const PyTypeObject* type) noexcept {
  const char* const dot = std::strrchr(type->tp_name, '.');
  return dot == nullptr ? type->tp_name : dot + 1;
}

[[noreturn]] inline void raise(PyObject* exception_class, const std::string& message) {
  PyErr_SetString(exception_class, message.c_str());
  throw PythonError();
}

}  // namespace vorlane
