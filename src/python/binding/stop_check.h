#pragma once

#include "python/binding/lock.h"

namespace vorlane {

// The StopCheck of a call from Python that works without the interpreter lock. It runs the handlers of
// signals that have come, so that Ctrl-C ends the call. Only the main thread gets any.
inline void check_signals() {
  const InterpreterLocked locked;
  check_status(PyErr_CheckSignals());
}

}  // namespace vorlane
