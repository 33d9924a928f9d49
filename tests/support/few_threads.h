#pragma once

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

namespace vorlane {

// Whether f() is true in a forked child that may have three threads at most, and ends within a minute.
template <class F>
bool holds_with_few_threads(F f) {
  const pid_t child = fork();
  if (child == 0) {
    // The limit counts the threads of a user, and does not hold for root.
    if (getuid() == 0 && setuid(100'000 + getpid()) != 0) _exit(2);
    const rlimit limit = {3, 3};
    setrlimit(RLIMIT_NPROC, &limit);
    alarm(60);
    _exit(f() ? 0 : 1);
  }
  int status = 0;
  return waitpid(child, &status, 0) == child && status == 0;
}

}  // namespace vorlane
