#pragma once

namespace vorlane {

// Lets the n-th system call of the scope that changes a file fail with EIO; the first has the number 0. The
// calls that count: write, pwrite, ftruncate, fchmod, fsync, fdatasync, rename.
class FailingCall {
 public:
  explicit FailingCall(int n) noexcept;
  ~FailingCall();

  // Whether there were enough calls for one to fail.
  static bool happened() noexcept;
};

}  // namespace vorlane
