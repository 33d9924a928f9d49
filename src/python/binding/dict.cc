#include "python/binding/dict.h"

#include <fmt/format.h>

#include "python/binding/to_python.h"

namespace vorlane {

Dict::Dict(PyObject* object) : dict_(share(object)) {
  if (!PyDict_Check(object)) raise_not_an_instance(object, "dict");
}

PyRef Dict::find(std::string_view key) const {
  if (PyObject* const value = PyDict_GetItemWithError(dict_.get(), to_python(key).get())) return share(value);
  if (PyErr_Occurred()) throw PythonError();
  return {};
}

void Dict::raise_missing(std::string_view key, std::string_view what) {
  raise(PyExc_ValueError, fmt::format("{} missing '{}'", what, key));
}

}  // namespace vorlane
