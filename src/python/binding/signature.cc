#include "python/binding/signature.h"

#include <fmt/format.h>

#include <algorithm>

namespace vorlane {
namespace {

// The value of a literal. Calls a small part of Python's own compiler.
PyObject* evaluate(std::string_view literal) {
  const PyRef names = checked(PyDict_New());
  return checked(PyRun_String(std::string(literal).c_str(), Py_eval_input, names.get(), names.get()))
      .release();
}

}  // namespace

Signature::Signature(std::string_view text) {
  const size_t open = text.find('(');
  name_ = text.substr(0, open);
  std::string_view rest = text.substr(open + 1, text.size() - open - 2);
  bool keyword_only = false;
  while (!rest.empty()) {
    const std::string_view parameter = rest.substr(0, rest.find(", "));
    rest.remove_prefix(std::min(rest.size(), parameter.size() + 2));
    if (parameter == "*") keyword_only = true;
    if (parameter == "*" || parameter == "$self") continue;
    const size_t equals = parameter.find('=');
    const std::string name(parameter.substr(0, equals));
    parameters_.push_back({checked(PyUnicode_InternFromString(name.c_str())).release(),
                           equals == parameter.npos ? nullptr : evaluate(parameter.substr(equals + 1))});
    if (!keyword_only) ++positional_;
  }
}

void Signature::bind(PyObject* const* given, size_t positional, PyObject* keywords,
                     PyObject** arguments) const {
  if (positional > positional_)
    raise(PyExc_TypeError, fmt::format("{}() takes at most {} positional argument{} ({} given)", name_,
                                       positional_, positional_ == 1 ? "" : "s", positional));
  std::copy_n(given, positional, arguments);
  std::fill(arguments + positional, arguments + size(), nullptr);

  const Py_ssize_t keyword_count = keywords == nullptr ? 0 : PyTuple_GET_SIZE(keywords);
  for (Py_ssize_t i = 0; i < keyword_count; ++i) {
    const size_t position = find_keyword(PyTuple_GET_ITEM(keywords, i));
    if (arguments[position] != nullptr)
      raise(PyExc_TypeError,
            fmt::format("{}() got multiple values for argument '{}'", name_, name_of(position)));
    arguments[position] = given[positional + static_cast<size_t>(i)];
  }

  for (size_t i = 0; i < size(); ++i) {
    if (arguments[i] == nullptr) arguments[i] = parameters_[i].default_value;
    if (arguments[i] == nullptr)
      raise(PyExc_TypeError, fmt::format("{}() missing required argument: '{}'", name_, name_of(i)));
  }
}

size_t Signature::find_keyword(PyObject* name) const {
  for (size_t i = 0; i < size(); ++i)
    if (parameters_[i].name == name) return i;
  for (size_t i = 0; i < size(); ++i)
    if (PyUnicode_Compare(parameters_[i].name, name) == 0) return i;
  PyErr_Format(PyExc_TypeError, "%s() got an unexpected keyword argument %R", name_.c_str(), name);
  throw PythonError();
}

std::string_view Signature::name_of(size_t position) const {
  return PyUnicode_AsUTF8(parameters_[position].name);
}

GivenArguments::GivenArguments(PyObject* positional, PyObject* by_name) {
  for (Py_ssize_t i = 0; i < PyTuple_GET_SIZE(positional); ++i)
    values.push_back(PyTuple_GET_ITEM(positional, i));
  if (by_name == nullptr) return;
  names = checked(PySequence_Tuple(by_name));
  for (Py_ssize_t i = 0; i < PyTuple_GET_SIZE(names.get()); ++i)
    values.push_back(PyDict_GetItem(by_name, PyTuple_GET_ITEM(names.get(), i)));
}

}  // namespace vorlane
