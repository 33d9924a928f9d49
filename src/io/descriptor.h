#pragma once

#include <poll.h>

#include <utility>

namespace vorlane {

// The number under which the system knows an open file, socket or pipe, and its end. It may be absent, and
// poll(2) then passes over it.
class Descriptor {
 public:
  Descriptor() noexcept = default;
  // Takes the result of the system call that opened it. After a failure, which leaves it absent, errno is as
  // that call left it.
  //
  // A program may run with a standard stream closed, and the system gives the free number to whatever is
  // opened next: what the program then prints would overwrite a database. So no descriptor keeps such a
  // number.
  explicit Descriptor(int opened) noexcept;
  Descriptor(Descriptor&& other) noexcept : number_(other.release()) {}
  Descriptor& operator=(Descriptor other) noexcept {
    std::swap(number_, other.number_);
    return *this;
  }
  ~Descriptor();

  int number() const noexcept { return number_; }
  bool is_open() const noexcept { return number_ >= 0; }
  pollfd readable() const noexcept { return {number_, POLLIN, 0}; }
  pollfd writable() const noexcept { return {number_, POLLOUT, 0}; }

  // For an owner that closes it himself.
  int release() noexcept { return std::exchange(number_, -1); }

 private:
  int number_ = -1;
};

}  // namespace vorlane
