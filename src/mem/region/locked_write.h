#pragma once

#include <exception>
#include <functional>
#include <optional>
#include <string_view>

#include "core/database.h"
#include "mem/region/left_keys.h"
#include "sql/connection/transaction.h"

namespace vorlane {

// Whether a write was refused because somebody else writes.
bool is_writer_busy(const SqlError& error) noexcept;

// The locks of a memory write and, within them, the write transaction of a connection. It waits for other
// memory writes and for a backup as long as they take, for a writer of SQL up to a second. Unless it was
// committed, its end rolls the transaction back.
class LockedWrite {
 public:
  enum Locks : uint8_t { Graph, GraphAndKeys };

  LockedWrite(DatabaseCore& database, Connection& connection, Locks locks);

  KeyLifecycleGuard& lifecycle();  // only with `GraphAndKeys`

  void commit();

  // Commits, and erases the keys of what was deleted once no power cut can undo that. `when_committed` runs
  // in between. A failure behind the commit says that keys may be left.
  void commit_and_erase(DoomedKeys doomed, const std::function<void()>& when_committed);

  // A second transaction under the same locks.
  void begin_again();

  // After a failure, erases keys that were reserved for rows which will not be committed. When that fails as
  // well it throws both as one, naming the keys as `what`, and leaves them to whoever erases something next.
  void erase_pending(std::string_view what, const std::exception& failure, DoomedKeys pending);

 private:
  friend void erase_left_keys(DatabaseCore& database);

  void lock(Locks locks);
  void unlock() noexcept;
  void begin_patiently(const std::function<void()>& wait);
  void erase(DoomedKeys& doomed);
  void erase_at_once(DoomedKeys& doomed);
  std::shared_ptr<CancelFlag> cancel() const { return database_.effective_cancel_token(); }

  DatabaseCore& database_;
  Connection& connection_;
  MemoryGraphLock graph_lock_;  // unless the next one has taken it over
  std::optional<KeyLifecycleGuard> lifecycle_;
  std::optional<Transaction> transaction_;
};

// Erases the keys that calls have left which failed behind their commit, or fails as they did. Whoever erases
// something, or finds nothing to erase, calls this at the end: he may be repeating such a call, and meet
// other atoms than that did.
void erase_left_keys(DatabaseCore& database);

}  // namespace vorlane
