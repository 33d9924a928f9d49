#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <type_traits>
#include <utility>

#include "base/error.h"
#include "python/binding/from_python.h"
#include "python/binding/kept_ref.h"
#include "python/binding/lock.h"
#include "python/binding/to_python.h"

namespace vorlane {

// The way from the engine back into Python, from any thread and with or without the interpreter lock. Nobody
// may hold a lock of the engine that a Python thread could be waiting for.

// An `Exception` of code that the engine has called, as "Type: message".
class CallbackError : public Error {
 public:
  enum Kind : uint8_t {
    Failed,
    Interrupted,  // an InterruptedError, which a tripped CancelToken raises
  };

  CallbackError(Kind kind, const std::string& message, std::shared_ptr<const KeptRef> exception)
      : Error(message), kind_(kind), exception_(std::move(exception)) {}

  Kind kind() const noexcept { return kind_; }
  const std::shared_ptr<const KeptRef>& exception() const noexcept { return exception_; }

 private:
  Kind kind_;
  std::shared_ptr<const KeptRef> exception_;
};

// The pending exception as an object, with its traceback. None is pending afterwards.
PyRef take_pending_exception() noexcept;

// Makes another exception the cause of the pending one, as `raise ... from` does.
void set_pending_cause(PyObject* cause) noexcept;

// Has the interpreter lock for the length of one callback.
class CallbackFrame {
 public:
  // Throws what the C++ exception that is being handled means to the engine.
  [[noreturn]] void fail() const;

 private:
  const bool has_python_caller_ = PyGILState_GetThisThreadState() != nullptr;
  const InterpreterLocked locked_;
};

// Runs `work` under the interpreter lock; its result must hold nothing of Python. An `Exception` becomes a
// CallbackError. KeyboardInterrupt and SystemExit stay pending and pass the engine as PythonError, unless the
// thread is the engine's own, where nobody could receive them.
template <class Work>
auto run_callback(Work work) {
  const CallbackFrame frame;
  try {
    return work();
  } catch (const std::exception&) {
    frame.fail();
  }
}

// For whoever has the lock: `function(arguments...)`, with what to_python() makes of the arguments. Code of
// Python gives the lock away and takes it again, so the interpreter may end in the middle of it.
template <class... Values>
PyRef call_function(PyObject* function, Values&&... arguments) {
  const PyRef tuple = tuple_to_python(std::forward<Values>(arguments)...);
  return checked(take_interpreter_lock([&] { return PyObject_Call(function, tuple.get(), nullptr); }));
}

template <class... Values>
PyRef call_method(PyObject* object, const char* method, Values&&... arguments) {
  return call_function(checked(PyObject_GetAttrString(object, method)).get(),
                       std::forward<Values>(arguments)...);
}

// A whole callback. A result that is no `Result` fails as an exception of the method would.
//
//   auto scores = call_python<SecretVector<float>>(target_, "rerank_with_cancel", query, passages, token);
template <class Result = void, class... Values>
Result call_python(const KeptRef& object, const char* method, Values&&... arguments) {
  return run_callback([&] {
    const PyRef result = call_method(object.get(), method, std::forward<Values>(arguments)...);
    if constexpr (!std::is_void_v<Result>) return from_python<Result>(result.get());
  });
}

}  // namespace vorlane
