#pragma once

#include <cstddef>
#include <memory>
#include <utility>

#include "base/cancel.h"

namespace vorlane {

class DatabaseCore;

// Gives what one thread does with one database a cancellation flag of its own. Every transaction that begins
// while the scope lives polls it, whatever flag the database has for others; of nested scopes the innermost
// counts. It can only live in a block of code, so scopes end in the reverse order of their beginning.
class CancelScope {
 public:
  CancelScope(const DatabaseCore& database, std::shared_ptr<const CancelFlag> flag) noexcept;
  ~CancelScope();
  CancelScope(const CancelScope&) = delete;
  CancelScope& operator=(const CancelScope&) = delete;
  static void* operator new(size_t) = delete;

  // The flag that the calling thread has for the database; null when it is in no scope.
  static std::shared_ptr<const CancelFlag> find(const DatabaseCore& database) noexcept;

 private:
  const DatabaseCore* const database_;
  const std::shared_ptr<const CancelFlag> flag_;
  const CancelScope* const outer_;
};

}  // namespace vorlane
