#define PY_SSIZE_T_CLEAN
#include <Python.h>

namespace {

int fill_module(PyObject* module) {
  return PyModule_AddStringConstant(module, "__version__", VORLANE_VERSION);
}

PyModuleDef_Slot module_slots[] = {{Py_mod_exec, reinterpret_cast<void*>(fill_module)}, {0, nullptr}};

PyModuleDef module_definition = {PyModuleDef_HEAD_INIT, "vorlanedb._core", nullptr, 0,      nullptr,
                                 module_slots,          nullptr,           nullptr, nullptr};

}  // namespace

PyMODINIT_FUNC PyInit__core() { return PyModuleDef_Init(&module_definition); }
