#pragma once

#include <poll.h>
#include <unistd.h>

#include <utility>

namespace vorlane {

// Something to wait for that is no file. It may be absent, and poll(2) then passes over it.
class Descriptor {
 public:
  explicit Descriptor(int number = -1) noexcept : number_(number) {}
  Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
  Descriptor& operator=(Descriptor other) noexcept {
    std::swap(number_, other.number_);
    return *this;
  }
  ~Descriptor() {
    if (is_open()) close(number_);
  }

  int number() const noexcept { return number_; }
  bool is_open() const noexcept { return number_ >= 0; }
  pollfd readable() const noexcept { return {number_, POLLIN, 0}; }
  pollfd writable() const noexcept { return {number_, POLLOUT, 0}; }

 private:
  int number_;
};

}  // namespace vorlane
