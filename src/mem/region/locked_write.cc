#include "mem/region/locked_write.h"

#include <cerrno>
#include <new>
#include <utility>

#include "base/patience.h"
#include "mem/error.h"

namespace vorlane {
namespace {

// Runs what comes behind the commit of a deletion. A bare failure would read as if nothing had happened.
template <class Work>
void naming_left_keys(Work work) {
  const auto named = [](const StorageError& error) {
    return error.with_remedy(
        "what was to be erased is deleted, but keys of it may still be on the disk: do it again until it "
        "succeeds, or close the database and open its memory again");
  };
  try {
    work();
  } catch (const StorageError& error) {
    throw named(error);
  } catch (const std::bad_alloc&) {
    throw named(StorageError(StorageError::Io, IoError::from_errno(ENOMEM)));
  }
}

}  // namespace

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

// All memory that it takes to know of the keys is there before the commit.
void LockedWrite::commit_and_erase(DoomedKeys doomed, const std::function<void()>& when_committed) {
  LeftKeys& left = LeftKeys::of(database_);
  LeftKeys::List keys;
  keys.push_back(std::move(doomed));
  commit();
  const auto own = left.add(std::move(keys));
  naming_left_keys([&] {
    when_committed();
    erase(*own);
  });
  left.remove(own);
}

void LockedWrite::erase(DoomedKeys& doomed) {
  if (doomed.empty()) return;
  database_.txn_manager().flush_commits();
  erase_at_once(doomed);
}

void LockedWrite::erase_at_once(DoomedKeys& doomed) {
  KeyRegistry& keys = database_.keys();
  for (; !doomed.regions.empty(); doomed.regions.pop_back())  // another region may take the slot at once
    keys.erase_region_key(lifecycle(), doomed.regions.back());
  keys.erase_atom_keys(lifecycle(), doomed.atoms);
  keys.erase_unused_atom_keys(lifecycle(), doomed.unused);
}

void LockedWrite::begin_again() {
  begin_patiently([&] { wait_a_moment(cancel().get()); });
}

void LockedWrite::erase_pending(std::string_view what, const std::exception& failure, DoomedKeys pending) {
  // The rows may be in the file after all. The next opening compares.
  if (database_.txn_manager().reopen_required()) return;
  LeftKeys& left = LeftKeys::of(database_);
  LeftKeys::List keys;
  keys.push_back(std::move(pending));
  const auto own = left.add(std::move(keys));
  try {
    erase_at_once(*own);
    left.remove(own);
  } catch (const StorageError& second) {
    throw invalid("{}; additionally failed to tombstone pending {}: {}", failure.what(), what, second.what());
  }
}

void erase_left_keys(DatabaseCore& database) {
  LeftKeys& left = LeftKeys::of(database);
  if (left.empty()) return;
  Connection connection(database.shared_from_this());
  LockedWrite write(database, connection, LockedWrite::GraphAndKeys);
  naming_left_keys([&] {
    for (; !left.empty(); left.remove(left.first())) write.erase(*left.first());
  });
}

}  // namespace vorlane
