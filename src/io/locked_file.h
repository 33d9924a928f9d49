#pragma once

#include <list>
#include <optional>
#include <utility>

#include "io/file.h"

namespace vorlane {

// The file of a database, with the lock that keeps every other process, and every other opening in this one,
// away from it. The lock is this process's alone: a forked child finds the file closed.
class LockedFile {
 public:
  // Throws `DatabaseLocked` when somebody else has the lock.
  explicit LockedFile(File file);
  LockedFile(LockedFile&& other) noexcept : place_(std::exchange(other.place_, std::nullopt)) {}
  ~LockedFile();

  File* operator->() const noexcept { return &**place_; }

 private:
  std::optional<std::list<File>::iterator> place_;  // among the locked files of the process
};

}  // namespace vorlane
