#pragma once

#include <cstdint>

namespace vorlane {

// Remembers the process in which it was made. A forked child has the descriptors, the locks and the memory of
// its parent but none of its threads: whoever would write to a shared file or wait for a shared mutex asks
// the guard first.
class ForkGuard {
 public:
  ForkGuard() noexcept;

  // Whether this is a forked child of that process.
  bool is_forked() const noexcept { return made_under_ != forks_; }

  // Throws `DatabaseLocked` in a forked child: the parent goes on using the file.
  void check() const {
    if (is_forked()) [[unlikely]]
      refuse();
  }

 private:
  [[noreturn]] static void refuse();

  // Forks from the first process that had a guard down to this one. It only changes in a child before that
  // has a second thread.
  static uint64_t forks_;

  uint64_t made_under_;
};

}  // namespace vorlane
