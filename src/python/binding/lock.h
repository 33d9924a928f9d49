#pragma once

#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <utility>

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
    given_away_ = PyEval_SaveThread();
  }
  ~InterpreterUnlocked() {
    --inside_;
    take_interpreter_lock([] { PyEval_RestoreThread(std::exchange(given_away_, nullptr)); });
    KeptRef::release_abandoned();
  }
  InterpreterUnlocked(const InterpreterUnlocked&) = delete;
  InterpreterUnlocked& operator=(const InterpreterUnlocked&) = delete;

  // Whether the calling thread has the lock. PyGILState_Check() cannot tell: once the process has a second
  // interpreter, as web servers make one for each application, it always says yes.
  static bool has_lock() noexcept {
    return given_away_ == nullptr && PyGILState_GetThisThreadState() != nullptr;
  }

  // For the end of the interpreter. exit() calls handlers that free what a thread in the engine still uses,
  // such as the state of OpenSSL, and it would crash. So this registers one that comes before them, and ends
  // the process if there is such a thread by then.
  static void register_end_under_threads() { on_exit(end_under_threads, nullptr); }

 private:
  friend class InterpreterLocked;

  static void end_under_threads(int status, void*) {
    if (inside_ == 0) return;
    fflush_unlocked(stdout);  // a thread that writes or waits for input may have the lock for good
    _exit(status);
  }

  static inline std::atomic<int> inside_{0};  // threads

  // With what the calling thread takes the lock back; null while it has it, and in threads of the engine.
  static inline thread_local PyThreadState* given_away_ = nullptr;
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
  InterpreterLocked() noexcept : caller_(std::exchange(InterpreterUnlocked::given_away_, nullptr)) {
    take_interpreter_lock([this] { caller_ != nullptr ? PyEval_RestoreThread(caller_) : ensure(); });
    KeptRef::release_abandoned();
  }
  ~InterpreterLocked() {
    if (caller_ != nullptr)
      InterpreterUnlocked::given_away_ = PyEval_SaveThread();
    else
      PyGILState_Release(ensured_);
  }
  InterpreterLocked(const InterpreterLocked&) = delete;
  InterpreterLocked& operator=(const InterpreterLocked&) = delete;

 private:
  // Python does not look whether the interpreter is gone, and would crash in a thread that comes so late.
  void ensure() {
    while (!Py_IsInitialized() && PyGILState_GetThisThreadState() == nullptr) pause();
    ensured_ = PyGILState_Ensure();
  }

  // Of the call from Python for which this thread works, or null. Where a thread serves several interpreters,
  // PyGILState_Ensure() would run the callback in the first of them.
  PyThreadState* const caller_;
  PyGILState_STATE ensured_;  // without a caller
};

}  // namespace vorlane
