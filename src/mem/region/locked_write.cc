#include "mem/region/locked_write.h"

#include <utility>

#include "base/patience.h"
#include "mem/error.h"

namespace vorlane {

bool is_writer_busy(const SqlError& error) noexcept {
  return error.storage() != nullptr && error.storage()->kind() == StorageError::WriteTransactionActive;
}

LockedWrite::LockedWrite(DatabaseCore& database, Connection& connection, Locks locks)
    : database_(database), connection_(connection) {
  lock(locks);
  begin_patiently([&] {
    unlock();
    wait_a_moment(cancel().get());
    lock(locks);
  });
}

void LockedWrite::lock(Locks locks) {
  graph_lock_ = database_.lock_memory_graph();
  if (locks == GraphAndKeys) lifecycle_.emplace(database_.keys(), std::move(graph_lock_), cancel().get());
}

void LockedWrite::unlock() noexcept {
  lifecycle_.reset();
  graph_lock_ = {};
}

void LockedWrite::begin_patiently(const std::function<void()>& wait) {
  for (Patience patience;; wait()) {
    poll_cancel(cancel().get());
    try {
      transaction_.emplace(Transaction::write(connection_));
      return;
    } catch (const SqlError& error) {
      if (!is_writer_busy(error) || !patience.lasts()) throw;
    }
  }
}

KeyLifecycleGuard& LockedWrite::lifecycle() {
  VORLANE_CHECK(lifecycle_.has_value(), "the write does not have the life cycle of keys");
  return *lifecycle_;
}

void LockedWrite::commit() { transaction_->commit(); }

void LockedWrite::begin_again() {
  begin_patiently([&] { wait_a_moment(cancel().get()); });
}

void LockedWrite::flush_commits() { database_.txn_manager().flush_commits(); }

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
