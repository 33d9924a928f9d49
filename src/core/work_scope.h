#pragma once

#include <cstddef>

#include "txn/work_limits.h"

namespace vorlane {

class DatabaseCore;

// Limits what one thread does as long as it lives: every transaction that begins meanwhile gets its limits,
// and so does every statement of a connection. What it leaves open holds from the scope around it.
//
//   const WorkScope scope(database, {.cancel = flag});
//
// It can only live in a block of code, so scopes end in the reverse order of their beginning.
class WorkScope {
 public:
  WorkScope(const DatabaseCore& database, WorkLimits limits) noexcept;
  explicit WorkScope(WorkLimits limits) noexcept;  // for all databases
  ~WorkScope();
  WorkScope(const WorkScope&) = delete;
  WorkScope& operator=(const WorkScope&) = delete;
  static void* operator new(size_t) = delete;

  // What the scopes of the calling thread say of the database.
  static WorkLimits find(const DatabaseCore& database);

 private:
  const DatabaseCore* database_ = nullptr;  // null: all
  const WorkLimits limits_;
  const WorkScope* const outer_;
};

}  // namespace vorlane
