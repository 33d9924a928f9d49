#include "mem/region/locked_write.h"

#include <chrono>
#include <thread>
#include <utility>

#include "mem/error.h"

namespace vorlane {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::seconds kPatience(1);
constexpr std::chrono::milliseconds kPause(1);

}  // namespace

bool is_writer_busy(const SqlError& error) noexcept {
  return error.storage() != nullptr && error.storage()->kind() == StorageError::WriteTransactionActive;
}

LockedWrite::LockedWrite(DatabaseCore& database, Connection& connection, Locks locks)
    : database_(database), connection_(connection) {
  lock(locks);
  begin_patiently([&] {
    unlock();
    std::this_thread::sleep_for(kPause);
    lock(locks);
  });
}

void LockedWrite::lock(Locks locks) {
  graph_lock_ = database_.lock_memory_graph();
  if (locks == GraphAndKeys)
    lifecycle_.emplace(database_.keys(), std::move(graph_lock_), database_.effective_cancel_token().get());
}

void LockedWrite::unlock() noexcept {
  lifecycle_.reset();
  graph_lock_ = {};
}

// The patience counts from the first refusal: the locks may have taken much longer.
void LockedWrite::begin_patiently(const std::function<void()>& wait) {
  for (std::optional<Clock::time_point> deadline;; wait()) {
    poll_cancel(database_.effective_cancel_token().get());
    try {
      transaction_.emplace(Transaction::write(connection_));
      return;
    } catch (const SqlError& error) {
      if (!deadline) deadline = Clock::now() + kPatience;
      if (!is_writer_busy(error) || Clock::now() > *deadline) throw;
    }
  }
}

KeyLifecycleGuard& LockedWrite::lifecycle() {
  VORLANE_CHECK(lifecycle_.has_value(), "the write does not have the life cycle of keys");
  return *lifecycle_;
}

void LockedWrite::commit() { transaction_->commit(); }

void LockedWrite::begin_again() {
  begin_patiently([] { std::this_thread::sleep_for(kPause); });
}

void LockedWrite::flush_commits() {
  TxnManager& manager = database_.txn_manager();
  if (manager.options().sync_mode == SyncMode::Normal) manager.io().sync();
}

void LockedWrite::erase_pending(std::string_view what, const std::exception& failure,
                                const std::function<void()>& erase) {
  // The rows may be in the file after all. The next opening compares.
  if (database_.txn_manager().reopen_required()) return;
  try {
    erase();
  } catch (const StorageError& second) {
    throw invalid("{}; additionally failed to tombstone pending {}: {}", failure.what(), what, second.what());
  }
}

}  // namespace vorlane
