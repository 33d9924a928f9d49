#pragma once

#include <signal.h>

namespace vorlane {

// While it lives, signals wait instead of reaching this thread. A thread that is started meanwhile never gets
// one.
class BlockedSignals {
 public:
  BlockedSignals() {
    sigset_t all;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before_);
  }
  ~BlockedSignals() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }

 private:
  sigset_t before_;
};

}  // namespace vorlane
