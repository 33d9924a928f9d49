#include "io/descriptor.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

namespace vorlane {

Descriptor::Descriptor(int opened) noexcept : number_(opened) {
  if (opened < 0 || opened > STDERR_FILENO) return;
  number_ = fcntl(opened, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
  const int error = errno;
  close(opened);
  errno = error;
}

Descriptor::~Descriptor() {
  if (is_open()) close(number_);
}

}  // namespace vorlane
