#pragma once

#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>

#include "python/binding/kept_ref.h"
#include "python/binding/ref.h"

namespace vorlane {

// An interpreter that has ended unwinds each thread that comes to its lock. Destructors further up would then
// use Python, so such a thread waits for the end of the process instead.
template <class Take>
auto take_interpreter_lock(Take take) noexcept {
  try {
    return take();
  } catch (...) {
    for (;;) pause();
  }
}

// Lets other Python threads run while the engine works. Nothing of Python may be touched meanwhile.
class InterpreterUnlocked {
 public:
  InterpreterUnlocked() noexcept {
    ++inside_;
    state_ = PyEval_SaveThread();
  }
  ~InterpreterUnlocked() {
    --inside_;
    take_interpreter_lock([this] { PyEval_RestoreThread(state_); });
    KeptRef::release_abandoned();
  }
  InterpreterUnlocked(const InterpreterUnlocked&) = delete;
  InterpreterUnlocked& operator=(const InterpreterUnlocked&) = delete;

  // For the end of the interpreter. exit() calls handlers that free what a thread in the engine still uses,
  // such as the state of OpenSSL, and it would crash. So this registers one that comes before them, and ends
  // the process if there is such a thread by then.
  static void register_end_under_threads() { on_exit(end_under_threads, nullptr); }

 private:
  static void end_under_threads(int status, void*) {
    if (inside_ == 0) return;
    fflush_unlocked(stdout);  // a thread that writes or waits for input may have the lock for good
    _exit(status);
  }

  static inline std::atomic<int> inside_{0};  // threads

  PyThreadState* state_;
};

template <class Work>
auto without_lock(Work work) {
  const InterpreterUnlocked unlocked;
  return work();
}

// For calls from the engine back into Python, on any thread and whether it has the lock or not. Nobody may
// hold a lock of the engine that a Python thread could be waiting for.
class InterpreterLocked {
 public:
  InterpreterLocked() noexcept : state_(take_interpreter_lock(take)) { KeptRef::release_abandoned(); }
  ~InterpreterLocked() { PyGILState_Release(state_); }
  InterpreterLocked(const InterpreterLocked&) = delete;
  InterpreterLocked& operator=(const InterpreterLocked&) = delete;

 private:
  // Python does not look whether the interpreter is gone, and would crash in a thread that comes so late.
  static PyGILState_STATE take() {
    while (!Py_IsInitialized() && PyGILState_GetThisThreadState() == nullptr) pause();
    return PyGILState_Ensure();
  }

  const PyGILState_STATE state_;
};

}  // namespace vorlane
