#include "sql/connection/read_budget_scope.h"

#include <utility>

namespace vorlane {
namespace {

thread_local const ReadBudgetScope* innermost = nullptr;

}  // namespace

ReadBudgetScope::ReadBudgetScope(std::shared_ptr<ReadBudget> budget) noexcept
    : budget_(std::move(budget)), outer_(std::exchange(innermost, this)) {}

ReadBudgetScope::~ReadBudgetScope() { innermost = outer_; }

std::shared_ptr<ReadBudget> ReadBudgetScope::current() noexcept {
  return innermost != nullptr ? innermost->budget_ : nullptr;
}

}  // namespace vorlane
