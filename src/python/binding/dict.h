#pragma once

#include <optional>
#include <string_view>

#include "python/binding/from_python.h"

namespace vorlane {

// An argument that is known to be a dict, and whose values are converted when they are asked for. It keeps
// the dict. Another thread may change that, so ask for no views.
//
//   atom.kind = dict.require<std::string>("kind", "atom dict");
//   atom.confidence = dict.get<float>("confidence").value_or(1);
class Dict {
 public:
  explicit Dict(PyObject* object);

  // Null when there is no such key.
  PyRef find(std::string_view key) const;

  // Nothing when there is no such key, or its value is None.
  template <class T>
  std::optional<T> get(std::string_view key) const {
    const PyRef value = find(key);
    return value ? convert<std::optional<T>>(key, value) : std::nullopt;
  }

  // Raises the ValueError "WHAT missing 'KEY'". None is a value like any other.
  template <class T>
  T require(std::string_view key, std::string_view what) const {
    const PyRef value = find(key);
    if (!value) raise_missing(key, what);
    return convert<T>(key, value);
  }

 private:
  template <class T>
  static T convert(std::string_view key, const PyRef& value) {
    try {
      return from_python<T>(value.get());
    } catch (const PythonError&) {
      note_refused_value(key);
      throw;
    }
  }

  [[noreturn]] static void raise_missing(std::string_view key, std::string_view what);

  PyRef dict_;
};

template <>
struct FromPython<Dict> {
  static Dict convert(PyObject* object) { return Dict(object); }
};

}  // namespace vorlane
