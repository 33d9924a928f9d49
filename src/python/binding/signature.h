#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "python/binding/ref.h"

namespace vorlane {

// How a function may be called. It is read from the text that Python shows for it, such as
// "connect(path=None, *, key, create=None)", so what people read is what holds.
class Signature {
 public:
  Signature() = default;
  explicit Signature(std::string_view text);

  const std::string& name() const noexcept { return name_; }
  size_t size() const noexcept { return parameters_.size(); }

  // Finds the argument of each parameter, or its default; `arguments` has room for size() borrowed objects.
  // The given ones lie as in a vectorcall: the values of `keywords`, a tuple of names or null, come last.
  void bind(PyObject* const* given, size_t positional, PyObject* keywords, PyObject** arguments) const;

  std::string_view name_of(size_t position) const;

 private:
  struct Parameter {
    PyObject* name;           // a str, as all of these it lives as long as the interpreter
    PyObject* default_value;  // null: an argument must be given
  };

  size_t find_keyword(PyObject* name) const;

  std::string name_;
  std::vector<Parameter> parameters_;
  size_t positional_ = 0;  // how many come before the "*"
};

// Arguments that came as a tuple and a dict or null, laid out as Signature::bind() takes them.
struct GivenArguments {
  GivenArguments(PyObject* positional, PyObject* by_name);

  std::vector<PyObject*> values;  // borrowed
  PyRef names;
};

}  // namespace vorlane
