#include "python/binding/definition.h"

#include <fmt/format.h>

#include "base/error.h"

namespace vorlane {
namespace {

// Python keeps pointers into what describes a function or a class, and neither ever ends.
const char* keep_text(std::string text) { return (new std::string(std::move(text)))->c_str(); }

// Python finds the signature of whatever it shows in the first line of its text.
const char* text_with_signature(std::string_view signature, std::string_view doc) {
  return keep_text(fmt::format("{}\n--\n\n{}", signature, doc));
}

// Reads a signature into the place where the function looks for it.
template <class Definition>
const Signature& bind_signature(const Definition& function) {
  *function.bound_to = Signature(function.signature);
  VORLANE_CHECK(function.bound_to->size() == function.parameters, "a signature does not fit its function");
  return *function.bound_to;
}

}  // namespace

PyMethodDef* make_methods(const std::vector<FunctionDefinition>& functions) {
  auto* methods = new PyMethodDef[functions.size() + 1]{};
  for (size_t i = 0; i < functions.size(); ++i) {
    const FunctionDefinition& function = functions[i];
    methods[i] = {keep_text(bind_signature(function).name()),
                  reinterpret_cast<PyCFunction>(reinterpret_cast<void*>(function.call)),
                  METH_FASTCALL | METH_KEYWORDS | function.flags,
                  text_with_signature(function.signature, function.doc)};
  }
  return methods;
}

PyTypeObject* make_class(const ClassDefinition& definition, size_t instance_size, destructor destroy) {
  auto* properties = new PyGetSetDef[definition.properties.size() + 1]{};
  for (size_t i = 0; i < definition.properties.size(); ++i) {
    const PropertyDefinition& property = definition.properties[i];
    properties[i] = {property.name, property.get, property.set, property.doc, nullptr};
  }

  const char* doc = definition.doc;
  unsigned flags = Py_TPFLAGS_DEFAULT | Py_TPFLAGS_IMMUTABLETYPE;
  std::vector<PyType_Slot> slots = {
      {Py_tp_dealloc, reinterpret_cast<void*>(destroy)},
      {Py_tp_methods, make_methods(definition.methods)},
      {Py_tp_getset, properties},
  };
  if (definition.repr != nullptr) slots.push_back({Py_tp_repr, reinterpret_cast<void*>(definition.repr)});
  if (definition.length != nullptr)
    slots.push_back({Py_sq_length, reinterpret_cast<void*>(definition.length)});
  if (const ConstructorDefinition& constructor = definition.constructor; constructor.signature != nullptr) {
    bind_signature(constructor);
    doc = text_with_signature(constructor.signature, doc);
    slots.push_back({Py_tp_new, reinterpret_cast<void*>(constructor.call)});
  } else {
    flags |= Py_TPFLAGS_DISALLOW_INSTANTIATION;
  }
  slots.push_back({Py_tp_doc, const_cast<char*>(doc)});
  slots.push_back({0, nullptr});

  PyType_Spec spec = {keep_text(std::string("vorlanedb._core.") + definition.name),
                      static_cast<int>(instance_size), 0, flags, slots.data()};
  return reinterpret_cast<PyTypeObject*>(checked(PyType_FromSpec(&spec)).release());
}

}  // namespace vorlane
