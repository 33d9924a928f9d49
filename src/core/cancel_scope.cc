#include "core/cancel_scope.h"

namespace vorlane {
namespace {

thread_local const CancelScope* innermost = nullptr;

}  // namespace

CancelScope::CancelScope(const DatabaseCore& database, std::shared_ptr<const CancelFlag> flag) noexcept
    : database_(&database), flag_(std::move(flag)), outer_(std::exchange(innermost, this)) {}

CancelScope::~CancelScope() { innermost = outer_; }

std::shared_ptr<const CancelFlag> CancelScope::find(const DatabaseCore& database) noexcept {
  for (const CancelScope* scope = innermost; scope != nullptr; scope = scope->outer_)
    if (scope->database_ == &database) return scope->flag_;
  return nullptr;
}

}  // namespace vorlane
