#pragma once

#include <exception>

namespace vorlane {

// Turns the C++ exception that is being handled into the pending one of Python. The module defines it, since
// only that knows the errors of the engine and the classes that they become.
void set_python_error() noexcept;

// Runs what Python has called. An exception must not reach its frames, so it becomes one of Python's.
template <class Result, class Work>
Result guarded(Result failure, Work work) {
  try {
    return work();
  } catch (const std::exception&) {
    set_python_error();
    return failure;
  }
}

}  // namespace vorlane
