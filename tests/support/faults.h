#pragma once

#include <cerrno>
#include <climits>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace vorlane {

// Both count the system calls that change files: open when it creates or empties one, write, pwrite,
// ftruncate, fchmod, fsync, fdatasync, rename, link, unlink, mkdir, rmdir. They see those of their own
// thread.

// Lets the n-th call of the scope fail; the first has the number 0.
class FailingCall {
 public:
  explicit FailingCall(int n, int error = EIO) noexcept;
  ~FailingCall();

  // Whether there were enough calls for one to fail.
  static bool happened() noexcept;
};

// What a loss of power takes with it.
struct Loss {
  bool contents = false;     // what was written to files since each was flushed
  bool directories = false;  // what was created, renamed and removed since a directory was flushed
  bool torn_write = false;   // a tenth of the write that it meets is done; else none of it
};

// The power goes at the n-th call of the scope, which fails like all later ones, or else at its end. After
// the scope the files are what the next start of the machine finds.
class PowerCut {
 public:
  PowerCut(int n, Loss loss);
  ~PowerCut();

  // It was only a process that ended there. Another one goes on, and the power goes at the end of the scope.
  static void go_on() noexcept;

  // Whether the scope was interrupted.
  static bool happened() noexcept;
};

extern const std::vector<Loss> kEveryLoss;

// Which reads of a file fail: those of a lost part, or so many while the disk is away.
struct ReadFault {
  std::string path;
  uint64_t begin = 0, end = UINT64_MAX;
  int after = 0, count = INT_MAX;
};

// While it lives, they fail with EIO, on every thread.
class FailingReads {
 public:
  explicit FailingReads(ReadFault fault);
  ~FailingReads();

  // Whether there were any.
  static bool happened() noexcept;
};

// Cuts the power at every call of `run` and after the last one, each time after `prepare` and with each of
// the losses, and calls `inspect` on what is left.
void for_each_power_cut(const std::function<void()>& prepare, const std::function<void()>& run,
                        const std::function<void()>& inspect, const std::vector<Loss>& losses = kEveryLoss);

}  // namespace vorlane
