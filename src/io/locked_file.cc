#include "io/locked_file.h"

#include <pthread.h>
#include <sys/file.h>

#include <cerrno>
#include <mutex>

#include "base/storage_error.h"

namespace vorlane {
namespace {

// A lock lasts while any copy of its descriptor does, and a child has copies of all. It closes these, or they
// would keep the databases locked when the parent is killed.
struct LockedFiles {
  std::mutex mutex;  // held across a fork
  std::list<File> files;
};

// It has no end: a database may still be open when the process exits.
LockedFiles& locked_files() {
  static LockedFiles* const all = new LockedFiles;
  return *all;
}

void before_fork() { locked_files().mutex.lock(); }
void in_parent() { locked_files().mutex.unlock(); }
void in_child() {
  for (File& file : locked_files().files) file.close();
  locked_files().mutex.unlock();
}

[[maybe_unused]] const int watched = pthread_atfork(before_fork, in_parent, in_child);

}  // namespace

LockedFile::LockedFile(File file) {
  LockedFiles& all = locked_files();
  const std::lock_guard lock(all.mutex);
  while (flock(file.descriptor(), LOCK_EX | LOCK_NB) != 0) {
    if (errno == EWOULDBLOCK) throw StorageError(StorageError::DatabaseLocked);
    if (errno != EINTR) throw StorageError::last_io_error();
  }
  place_ = all.files.insert(all.files.end(), std::move(file));
}

LockedFile::~LockedFile() {
  if (!place_) return;
  // Closing is not enough: a child that is just being started still has its copy.
  if (const int descriptor = (*place_)->descriptor(); descriptor >= 0) flock(descriptor, LOCK_UN);
  LockedFiles& all = locked_files();
  const std::lock_guard lock(all.mutex);
  all.files.erase(*place_);
}

}  // namespace vorlane
