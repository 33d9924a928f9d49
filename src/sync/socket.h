#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "base/cancel.h"
#include "io/descriptor.h"

namespace vorlane {

// TCP for one thread. Failures are SyncErrors of the kind Io. Every wait ends with `Interrupted` when the
// flag, which may be null, is tripped.

class Socket {
 public:
  using Clock = std::chrono::steady_clock;
  static constexpr std::chrono::seconds kPatience{30};

  // To a literal such as 192.0.2.7:4248 or [2001:db8::7]:4248. Names are not looked up.
  static Socket connect(std::string_view address, std::shared_ptr<CancelFlag> cancel);

  // Of a descriptor that does not block. It waits no longer than `patience` for the next byte.
  Socket(Descriptor descriptor, std::shared_ptr<CancelFlag> cancel, Clock::duration patience = kPatience);

  // From the first call to the second, all waits together may take as long as one.
  void start_deadline() { deadline_ = Clock::now() + patience_; }
  void lift_deadline() noexcept { deadline_ = Clock::time_point::max(); }

  // All or an error.
  void read(std::span<char> buffer);
  void write(std::string_view bytes);

  void shut_down() noexcept;

 private:
  void wait_for(pollfd event) const;

  Descriptor descriptor_;
  std::shared_ptr<CancelFlag> cancel_;
  Clock::duration patience_;
  Clock::time_point deadline_ = Clock::time_point::max();
};

class Listener {
 public:
  struct Accepted {
    Socket socket;
    std::string peer;  // its address
  };

  // At a literal as for Socket::connect. With port 0 the system chooses one.
  Listener(std::string_view address, std::shared_ptr<CancelFlag> cancel);

  std::string address() const;

  // Waits as long as it takes.
  Accepted accept();

 private:
  Descriptor descriptor_;
  std::shared_ptr<CancelFlag> cancel_;
};

}  // namespace vorlane
