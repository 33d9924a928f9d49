#include "base/fork_guard.h"

#include <pthread.h>

#include "base/storage_error.h"

namespace vorlane {

uint64_t ForkGuard::forks_ = 0;

ForkGuard::ForkGuard() noexcept {
  static const int watched = pthread_atfork(nullptr, nullptr, [] { ++forks_; });
  (void)watched;
  made_under_ = forks_;
}

void ForkGuard::refuse() { throw StorageError(StorageError::DatabaseLocked); }

}  // namespace vorlane
