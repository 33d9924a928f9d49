#include "core/work_scope.h"

#include <utility>

namespace vorlane {
namespace {

thread_local const WorkScope* innermost = nullptr;

}  // namespace

WorkScope::WorkScope(WorkLimits limits) noexcept
    : limits_(std::move(limits)), outer_(std::exchange(innermost, this)) {}

WorkScope::WorkScope(const DatabaseCore& database, WorkLimits limits) noexcept
    : WorkScope(std::move(limits)) {
  database_ = &database;
}

WorkScope::~WorkScope() { innermost = outer_; }

WorkLimits WorkScope::find(const DatabaseCore& database) {
  WorkLimits found;
  for (const WorkScope* scope = innermost; scope != nullptr; scope = scope->outer_) {
    if (scope->database_ != nullptr && scope->database_ != &database) continue;
    if (found.cancel == nullptr) found.cancel = scope->limits_.cancel;
    if (found.budget == nullptr) found.budget = scope->limits_.budget;
    if (found.visits.empty()) found.visits = scope->limits_.visits;
    found.spares_cache |= scope->limits_.spares_cache;
  }
  return found;
}

}  // namespace vorlane
