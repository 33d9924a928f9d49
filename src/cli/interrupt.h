#pragma once

#include <signal.h>

#include <memory>

#include "base/cancel.h"
#include "core/work_scope.h"

namespace vorlane {

// Gives a signal another handler as long as it lives. System calls that it interrupts are not begun again.
class SignalScope {
 public:
  SignalScope(int signal, void (*handler)(int)) noexcept;
  ~SignalScope();
  SignalScope(const SignalScope&) = delete;
  SignalScope& operator=(const SignalScope&) = delete;

 private:
  const int signal_;
  struct sigaction before_;
};

// While it lives, Ctrl-C ends what the calling thread does: it trips a fresh flag, which statements, copies
// and the shell's own loops and waits look at. Of several scopes the signal reaches the innermost.
class InterruptScope {
 public:
  InterruptScope();
  ~InterruptScope();

 private:
  const std::shared_ptr<CancelFlag> flag_;
  CancelFlag* const outer_flag_;
  const WorkScope work_;
  const SignalScope signal_;
};

// That of the calling thread's innermost scope; null outside.
const CancelFlag* interrupt_flag() noexcept;

inline bool was_interrupted() noexcept { return interrupt_flag() != nullptr && interrupt_flag()->tripped(); }
inline void poll_interrupt() { poll_cancel(interrupt_flag()); }

// Waits a moment for one of the events of poll(2), and says whether it came. If not, Ctrl-C throws
// `Interrupted`. The moment is short, since the signal may go to another thread.
bool wait_briefly(int descriptor, short events);
inline void pause_briefly() { wait_briefly(-1, 0); }

}  // namespace vorlane
