#pragma once

#include <cstdint>
#include <string>

#include "base/error.h"
#include "json/error.h"
#include "python/binding/ref.h"

namespace vorlane {

// The classes of exceptions that the module raises. Python programs tell failures apart by them.
enum class ErrorKind : uint8_t {
  Encryption,
  Integrity,
  Operational,
  Programming,
  Data,
  NotSupported,
  Llm,
  Agent
};

// A failure of the module's own, not of the engine below. It may be thrown without the interpreter lock. The
// remedy, a literal or null, becomes a note below the message.
class ModuleError : public Error {
 public:
  ModuleError(ErrorKind kind, const std::string& message, const char* remedy = nullptr)
      : Error(message), kind_(kind), remedy_(remedy) {}

  ErrorKind kind() const noexcept { return kind_; }
  const char* remedy() const noexcept { return remedy_; }

 private:
  ErrorKind kind_;
  const char* remedy_;
};

// What is open belongs to another thread.
class WrongThread : public ModuleError {
 public:
  explicit WrongThread(const std::string& message)
      : ModuleError(
            ErrorKind::Programming, message,
            "the work can be handed to the thread that opened the database: see \"Threads, asyncio and "
            "Ctrl-C\" in docs/python.md") {}
};

// Text that should have been JSON.
ModuleError json_failure(const JsonError& error);

// Creates the classes when it is first called, and adds them to a module through `add`.
void add_exceptions(void (*add)(PyObject* module, const char* name, PyObject* object), PyObject* module);

}  // namespace vorlane
