#include "cli/interrupt.h"

#include <poll.h>

#include <atomic>
#include <cerrno>
#include <thread>
#include <utility>

#include "base/storage_error.h"

namespace vorlane {
namespace {

constexpr int kBriefMilliseconds = 40;

thread_local CancelFlag* thread_flag = nullptr;

// The handler may run on any thread, so it has a pointer of its own, and is waited for before a flag goes.
std::atomic<CancelFlag*> signalled_flag = nullptr;
std::atomic<int> running_handlers = 0;

void trip_flag(int) {
  ++running_handlers;
  if (CancelFlag* flag = signalled_flag) flag->trip();
  --running_handlers;
}

}  // namespace

SignalScope::SignalScope(int signal, void (*handler)(int)) noexcept : signal_(signal) {
  struct sigaction action = {};
  action.sa_handler = handler;
  sigaction(signal_, &action, &before_);
}

SignalScope::~SignalScope() { sigaction(signal_, &before_, nullptr); }

InterruptScope::InterruptScope()
    : flag_(std::make_shared<CancelFlag>()),
      outer_flag_(std::exchange(thread_flag, flag_.get())),
      work_({.cancel = flag_}),
      signal_(SIGINT, trip_flag) {
  signalled_flag = flag_.get();
}

InterruptScope::~InterruptScope() {
  signalled_flag = thread_flag = outer_flag_;
  while (running_handlers > 0) std::this_thread::yield();
}

const CancelFlag* interrupt_flag() noexcept { return thread_flag; }

bool wait_briefly(int descriptor, short events) {
  pollfd wanted = {.fd = descriptor, .events = events};
  const int ready = poll(&wanted, 1, kBriefMilliseconds);
  if (ready < 0 && errno != EINTR) throw StorageError::last_io_error();
  if (ready <= 0) poll_interrupt();
  return ready > 0;
}

}  // namespace vorlane
