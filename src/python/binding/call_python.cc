#include "python/binding/call_python.h"

#include <optional>

#include "base/utf8.h"
#include "python/binding/guarded.h"

namespace vorlane {
namespace {

// Of a str that may hold lone surrogates, or of null where making it has failed.
std::optional<std::string> find_text(const PyRef& text) {
  const PyRef bytes = adopt(text ? PyUnicode_AsEncodedString(text.get(), "utf-8", "surrogatepass") : nullptr);
  if (bytes) return to_utf8_lossy(view_of_bytes(bytes.get()));
  PyErr_Clear();
  return std::nullopt;
}

std::string describe(PyObject* exception) {
  PyTypeObject* const type = Py_TYPE(exception);
  const auto name =
      find_text(adopt(PyObject_GetAttrString(reinterpret_cast<PyObject*>(type), "__qualname__")));
  const auto message = find_text(adopt(PyObject_Str(exception)));
  return name.value_or(type->tp_name) + ": " + message.value_or("<exception str() failed>");
}

}  // namespace

PyRef take_pending_exception() noexcept {
  PyObject *type, *value, *traceback;
  PyErr_Fetch(&type, &value, &traceback);
  PyErr_NormalizeException(&type, &value, &traceback);
  if (traceback != nullptr) PyException_SetTraceback(value, traceback);
  Py_XDECREF(type);
  Py_XDECREF(traceback);
  return adopt(value);
}

void set_pending_cause(PyObject* cause) noexcept {
  const PyRef exception = take_pending_exception();
  PyException_SetCause(exception.get(), share(cause).release());
  PyErr_SetObject(PyExceptionInstance_Class(exception.get()), exception.get());
}

void CallbackFrame::fail() const {
  set_python_error();
  if (has_python_caller_ && !PyErr_ExceptionMatches(PyExc_Exception)) throw PythonError();
  const bool interrupted = PyErr_ExceptionMatches(PyExc_InterruptedError);
  PyRef exception = take_pending_exception();
  const std::string message = describe(exception.get());
  throw CallbackError(interrupted ? CallbackError::Interrupted : CallbackError::Failed, message,
                      std::make_shared<const KeptRef>(std::move(exception)));
}

}  // namespace vorlane
