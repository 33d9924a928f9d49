#pragma once

#include <string>
#include <vector>

#include "python/binding/call.h"

namespace vorlane {

// Tables that say what Python sees: each function with the text of its signature and what `help` says.

using VectorCall = PyObject* (*)(PyObject*, PyObject* const* given, Py_ssize_t positional,
                                 PyObject* keywords);

struct FunctionDefinition {
  const char* signature;
  const char* doc;
  VectorCall call;
  int flags;            // METH_STATIC, or 0
  Signature* bound_to;  // where the call looks for its signature
  size_t parameters;    // that the C++ function has
};

struct PropertyDefinition {
  const char* name;
  const char* doc;  // may be null
  getter get;
  setter set = nullptr;  // null: it can only be read
};

struct ConstructorDefinition {
  const char* signature = nullptr;  // null: only the library makes objects of the class
  newfunc call = nullptr;
  Signature* bound_to = nullptr;
  size_t parameters = 0;
};

struct ClassDefinition {
  const char* name;
  const char* doc;
  std::vector<FunctionDefinition> methods = {};
  std::vector<PropertyDefinition> properties = {};
  reprfunc repr = nullptr;
  lenfunc length = nullptr;
  ConstructorDefinition constructor = {};
};

template <auto function>
FunctionDefinition define_function(const char* signature, const char* doc, int flags = 0) {
  using Call = BoundFunction<function>;
  return {signature, doc, Call::call, flags, &Call::signature, Call::kParameters};
}

template <auto function>
FunctionDefinition define_method(const char* signature, const char* doc) {
  using Call = BoundMethod<function>;
  return {signature, doc, Call::call, 0, &Call::signature, Call::kParameters};
}

template <auto function>
ConstructorDefinition define_constructor(const char* signature) {
  using Call = ConstructorCall<function>;
  return {signature, Call::call, &Call::signature, Call::kParameters};
}

template <auto function>
PropertyDefinition define_property(const char* name, const char* doc = nullptr) {
  return {name, doc, BoundMethod<function>::get};
}

// One that can be written: `void set(T&, Value)`.
template <auto get, auto set>
PropertyDefinition define_property(const char* name, const char* doc = nullptr) {
  return {name, doc, BoundMethod<get>::get, SetterCall<set>::set};
}

// A property that is a member: `define_field<&AtomHit::id>("id")`. For an inherited one, name the class too.
template <auto member, PythonClass Owner = typename Field<member>::Declarer>
PropertyDefinition define_field(const char* name, const char* doc = nullptr) {
  return define_property<&Field<member>::template read<Owner>>(name, doc);
}

template <auto member, PythonClass Owner = typename Field<member>::Declarer>
PropertyDefinition define_writable_field(const char* name, const char* doc = nullptr) {
  return define_property<&Field<member>::template read<Owner>, &Field<member>::template write<Owner>>(name,
                                                                                                      doc);
}

// For a class whose methods stand in several files.
inline std::vector<FunctionDefinition> join_methods(
    std::initializer_list<std::vector<FunctionDefinition>> groups) {
  std::vector<FunctionDefinition> methods;
  for (const auto& group : groups) methods.insert(methods.end(), group.begin(), group.end());
  return methods;
}

// Functions as Python takes them, with an empty entry at the end. They stay for good.
PyMethodDef* make_methods(const std::vector<FunctionDefinition>& functions);

PyTypeObject* make_class(const ClassDefinition& definition, size_t instance_size, destructor destroy);

// The class of a value, made when it is first asked for.
template <PythonClass T>
PyTypeObject* class_of(const ClassDefinition& definition) {
  PyTypeObject*& type = Instance<T>::type;
  if (type == nullptr) type = make_class(definition, sizeof(Instance<T>), Instance<T>::destroy);
  return type;
}

}  // namespace vorlane
