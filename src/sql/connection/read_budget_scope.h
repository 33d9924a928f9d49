#pragma once

#include <cstddef>
#include <memory>

#include "txn/read_budget.h"

namespace vorlane {

// Bounds what Connection::query() reads on this thread as long as it lives; of nested scopes the innermost
// counts. It can only live in a block of code.
class ReadBudgetScope {
 public:
  explicit ReadBudgetScope(std::shared_ptr<ReadBudget> budget) noexcept;
  ~ReadBudgetScope();
  ReadBudgetScope(const ReadBudgetScope&) = delete;
  ReadBudgetScope& operator=(const ReadBudgetScope&) = delete;
  static void* operator new(size_t) = delete;

  // Null when the calling thread is in no scope.
  static std::shared_ptr<ReadBudget> current() noexcept;

 private:
  const std::shared_ptr<ReadBudget> budget_;
  const ReadBudgetScope* const outer_;
};

}  // namespace vorlane
