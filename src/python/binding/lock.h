#pragma once

#include <unistd.h>

#include "python/binding/ref.h"

namespace vorlane {

// Lets other Python threads run while the engine works. Nothing of Python may be touched meanwhile.
class InterpreterUnlocked {
 public:
  InterpreterUnlocked() noexcept : state_(PyEval_SaveThread()) {}
  ~InterpreterUnlocked() { take_back(); }
  InterpreterUnlocked(const InterpreterUnlocked&) = delete;
  InterpreterUnlocked& operator=(const InterpreterUnlocked&) = delete;

 private:
  // An interpreter that has ended unwinds each thread that comes back to it. Destructors further up would
  // then use Python, so such a thread waits for the end of the process instead.
  void take_back() noexcept {
    try {
      PyEval_RestoreThread(state_);
    } catch (...) {
      for (;;) pause();
    }
  }

  PyThreadState* const state_;
};

template <class Work>
auto without_lock(Work work) {
  const InterpreterUnlocked unlocked;
  return work();
}

}  // namespace vorlane
