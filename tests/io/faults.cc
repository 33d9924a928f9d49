#include "io/faults.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

namespace vorlane {
namespace {

thread_local int calls_left = -1;  // until the one that fails; negative when none will

}  // namespace

FailingCall::FailingCall(int n) noexcept { calls_left = n; }
FailingCall::~FailingCall() { calls_left = -1; }
bool FailingCall::happened() noexcept { return calls_left < 0; }

namespace {

template <class... Arguments>
long call(long number, Arguments... arguments) {
  if (calls_left >= 0 && calls_left-- == 0) {
    errno = EIO;
    return -1;
  }
  return syscall(number, arguments...);
}

}  // namespace
}  // namespace vorlane

// The program's own definitions go before those of the C library.
extern "C" {

ssize_t write(int file, const void* bytes, size_t size) {
  return vorlane::call(SYS_write, file, bytes, size);
}
ssize_t pwrite(int file, const void* bytes, size_t size, off_t offset) {
  return vorlane::call(SYS_pwrite64, file, bytes, size, offset);
}
int ftruncate(int file, off_t size) noexcept {
  return static_cast<int>(vorlane::call(SYS_ftruncate, file, size));
}
int fchmod(int file, mode_t mode) noexcept { return static_cast<int>(vorlane::call(SYS_fchmod, file, mode)); }
int fsync(int file) { return static_cast<int>(vorlane::call(SYS_fsync, file)); }
int fdatasync(int file) { return static_cast<int>(vorlane::call(SYS_fdatasync, file)); }
int rename(const char* from, const char* to) noexcept {
  return static_cast<int>(vorlane::call(SYS_renameat2, AT_FDCWD, from, AT_FDCWD, to, 0));
}
}
